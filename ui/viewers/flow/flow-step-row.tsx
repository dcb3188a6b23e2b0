/*
 * Draws one step of a flow as a row: grip and number, prompt, buttons, switch, agent and working
 * folder. The row holds no state of its own; it shows the step it is given and reports each wish
 * through the shared actions, adding the step's id. The small components below know only their
 * value and a callback, so the row is the place where ids and callbacks meet. A changed step comes
 * back as a new prop, and memo leaves rows with unchanged props undrawn.
 */
import { Copy, Folder, GripVertical, Trash2 } from 'lucide-react';
import { memo, type KeyboardEvent, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { resolveAgentBrand } from '../../kit/agent-brands/agent-brand-catalog.ts';
import { AgentBrandImage, AgentMonochromeBrandImage } from '../../kit/agent-brands/agent-brand-image.tsx';
import { ToolButton } from '../../kit/controls/button.tsx';
import { DesktopSettingsSwitch } from '../../kit/controls/choice.tsx';
import { Select } from '../../kit/controls/field.tsx';
import { ZODIRADOZ_AGENT_OPTIONS, type ZodirAdozStep } from './flow-document.ts';
import type { StepDropPosition } from './flow-edits.ts';
import { StepPrompt } from './step-prompt.tsx';

/** Each takes the id of its step. */
export interface StepActions {
  /**
   * Takes the whole new prompt, not just the letters added.
   */
  readonly write: (stepId: string, prompt: string) => void;
  readonly chooseAgent: (stepId: string, agent: string) => void;
  readonly setEnabled: (stepId: string, enabled: boolean) => void;
  readonly duplicate: (stepId: string) => void;
  readonly delete: (stepId: string) => void;
  /**
   * -1 moves the step towards the start, 1 towards the end; at either end nothing happens.
   */
  readonly moveBy: (stepId: string, offset: -1 | 1) => void;
}

interface ZodirAdozStepRowProps {
  readonly step: ZodirAdozStep;
  /** From 1. */
  readonly number: number;
  readonly isReadOnly: boolean;
  readonly isDragged: boolean;
  /** Where a dragged step would land. */
  readonly dropPosition: StepDropPosition | null;
  /**
   * Null, undefined and an empty text are all shown as the sandbox.
   */
  readonly workspaceRoot: string | null | undefined;
  /** The same at every render: a letter in one step must not draw all the others. */
  readonly actions: StepActions;
}

/**
 * Translation keys by agent id. StepAgent looks up the id of any known option here, so a new agent
 * option needs an entry too.
 */
const MODELS = {
  codex: 'editor.zodiradoz.agent.codexModel',
  'claude-code': 'editor.zodiradoz.agent.claudeModel',
  'cursor-cli': 'editor.zodiradoz.agent.cursorModel',
  opencode: 'editor.zodiradoz.agent.configuredModel',
} as const;

/**
 * memo compares props one by one with the previous ones, so this relies on edits keeping the
 * objects of untouched steps. Inserting a step still draws the later rows again, since their
 * numbers change.
 */
export const ZodirAdozStepRow = memo((props: ZodirAdozStepRowProps): ReactNode => {
  const { step, number, isReadOnly, actions } = props;
  const { id, agent, prompt, enabled } = step;
  const { t, formatNumber } = useLocalization();
  return (
    <div
      className="flow-step"
      data-step-id={id}
      data-off={!enabled || undefined}
      data-readonly={isReadOnly || undefined}
      data-dragged={props.isDragged || undefined}
      data-drop={props.dropPosition ?? undefined}
    >
      <div className="flow-lead">
        <StepGrip number={number} isReadOnly={isReadOnly} onMove={(offset) => actions.moveBy(id, offset)} />
        <span>{formatNumber(number)}</span>
      </div>
      <StepPrompt
        text={prompt}
        label={t('editor.zodiradoz.promptForStep', { number })}
        placeholder={t('editor.zodiradoz.promptPlaceholder')}
        isReadOnly={isReadOnly}
        onChange={(text) => actions.write(id, text)}
      />
      <div className="flow-actions">
        <ToolButton
          icon={Copy}
          label={t('editor.zodiradoz.duplicateStep', { number })}
          disabled={isReadOnly}
          onClick={() => actions.duplicate(id)}
        />
        <ToolButton
          className="flow-delete"
          icon={Trash2}
          label={t('editor.zodiradoz.deleteStep', { number })}
          disabled={isReadOnly}
          onClick={() => actions.delete(id)}
        />
        <DesktopSettingsSwitch
          label={t(enabled ? 'editor.zodiradoz.disableStep' : 'editor.zodiradoz.enableStep', { number })}
          checked={enabled}
          disabled={isReadOnly}
          onChange={(isOn) => actions.setEnabled(id, isOn)}
        />
      </div>
      <div className="flow-details">
        <StepAgent
          agent={agent}
          label={t('editor.zodiradoz.agentForStep', { number })}
          isReadOnly={isReadOnly}
          onChange={(chosen) => actions.chooseAgent(id, chosen)}
        />
        <WorkingFolder path={props.workspaceRoot} />
      </div>
    </div>
  );
});

interface StepGripProps {
  readonly number: number;
  readonly isReadOnly: boolean;
  readonly onMove: (offset: -1 | 1) => void;
}

/** Moves the step by dragging, and with the arrow keys. */
function StepGrip({ number, isReadOnly, onMove }: StepGripProps): ReactNode {
  const { t } = useLocalization();
  function moveByKey(event: KeyboardEvent): void {
    // React clears currentTarget once the handler is done, so it is taken out here for the
    // callback that runs a frame later.
    const { key, currentTarget } = event;
    if (key !== 'ArrowUp' && key !== 'ArrowDown') return;
    // Keeps the arrow key from also scrolling the flow.
    event.preventDefault();
    onMove(key === 'ArrowUp' ? -1 : 1);
    // Waits a frame so that the row has been drawn in its new place before it is scrolled to;
    // 'nearest' leaves the scroll position alone when the grip is already in sight.
    requestAnimationFrame(() => currentTarget.scrollIntoView({ block: 'nearest' }));
  }
  return (
    <ToolButton
      className="flow-grip"
      icon={GripVertical}
      label={t('editor.zodiradoz.reorderStep', { number })}
      title={t('editor.zodiradoz.reorderHint')}
      draggable={!isReadOnly}
      disabled={isReadOnly}
      onKeyDown={moveByKey}
    />
  );
}

interface StepAgentProps {
  readonly agent: string;
  readonly label: string;
  readonly isReadOnly: boolean;
  readonly onChange: (agent: string) => void;
}

function StepAgent({ agent, label, isReadOnly, onChange }: StepAgentProps): ReactNode {
  const { t } = useLocalization();
  // The agent is a free string from the document and may match no option. It is then listed as an
  // extra option under its own id, so that the select shows the real value instead of another
  // agent, and the provider and model are left out.
  const known = ZODIRADOZ_AGENT_OPTIONS.find(({ id }) => id === agent);
  return (
    <>
      <span className="flow-agent" data-tone={known?.tone}>
        <ZodirAdozAgentLogo agentId={agent} />
        <Select
          aria-label={label}
          value={agent}
          disabled={isReadOnly}
          onChange={({ target }) => onChange(target.value)}
        >
          {!known && <option value={agent}>{agent}</option>}
          {ZODIRADOZ_AGENT_OPTIONS.map((option) => (
            <option key={option.id} value={option.id}>
              {option.label}
            </option>
          ))}
        </Select>
      </span>
      {known && (
        <span>
          {known.provider} · {t(MODELS[known.id])}
        </span>
      )}
    </>
  );
}

function ZodirAdozAgentLogo({ agentId }: { readonly agentId: string }): ReactNode {
  const brand = resolveAgentBrand({ id: agentId });
  // An agent without a brand gets no picture; its select still tells which one it is.
  if (!brand) return null;
  const size = { width: 14, height: 14 };
  if (brand.id === 'codex') return <AgentMonochromeBrandImage brandId={brand.id} {...size} />;
  return <AgentBrandImage brandId={brand.id} {...size} />;
}

/** Where the agents work. */
function WorkingFolder({ path }: { readonly path: string | null | undefined }): ReactNode {
  const { t } = useLocalization();
  // Shortens the home folder: '/home/me/garden' becomes '~/garden', and '/home/me' alone becomes
  // '~'. The lookahead demands a slash or the end but leaves the slash in place. Paths of another
  // shape are shown whole.
  const shown = path?.replace(/^\/(?:Users|home)\/[^/]+(?=\/|$)/, '~');
  const sandbox = t('editor.zodiradoz.workspaceSandbox');
  return (
    <span
      className="flow-folder"
      title={shown ? t('editor.zodiradoz.workdir', { path: bidiIsolate(shown) }) : sandbox}
    >
      <Folder size={12} strokeWidth={1.75} aria-hidden />
      <bdi dir={shown ? 'ltr' : 'auto'}>{shown || sandbox}</bdi>
    </span>
  );
}
