/*
 * Collects what is needed to open a project folder and submits it as one change. The choices live
 * in a draft kept per project, and what the dialog shows is derived from that draft together with
 * the records the page already has. Choosing a folder that is open already hides the name and
 * permission fields, because the existing scope is reused as it is. Submitting hands the draft to
 * `createCloudAccessScope`, which looks up the scopes and endpoints afresh; after a success the
 * draft is dropped and the owner gets the row to show.
 */
import { useRef, type FormEvent, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import { DesktopSettingsSwitch, SegmentedControl } from '#ui/kit/controls/choice.tsx';
import { joinClassNames } from '#ui/kit/controls/class-names.ts';
import { Field, Input } from '#ui/kit/controls/field.tsx';
import {
  DesktopDialog,
  DesktopDialogHeader,
  DesktopDialogSurface,
} from '#ui/kit/overlays/desktop-dialog.tsx';
import { explainCloudFailure } from '../answers/cloud-texts.ts';
import { useCloudChange } from '../answers/use-cloud-change.ts';
import { useDraft } from '../answers/use-draft.ts';
import { findAgentOf, normalizeCloudAccessPath, type CloudAccessRecords } from './access-model.ts';
import { CLOUD_ACCESS_ICONS } from './access-texts.ts';
import { CloudCreateAccessTree } from './cloud-create-access-tree.tsx';
import {
  CLOUD_CREATE_ACCESS_INTENTS,
  createCloudAccessScope,
  defaultCloudAccessName,
  findScopeAt,
  UNSUPPORTED_INTENT,
  type CloudAccessIntent,
  type NewCloudAccess,
} from './create-access-scope.ts';

/**
 * Intents and access icons have different keys: `agent` takes the `mcp` icon and `editor` the `vm`
 * one. A new intent needs an entry here, or the lookup in the radio list no longer type-checks.
 */
const ICON_OF = { git: 'git', cli: 'cli', agent: 'mcp', editor: 'vm' } as const;
/** What one gets. */
const EXAMPLES: Partial<Record<CloudAccessIntent, string>> = {
  git: 'git clone https://…/access.git',
  cli: 'marrovek fs ls /company/sales',
};
/**
 * Where a new draft starts. The empty path is the one the tree gives its top row, so the whole
 * project is preselected, and the empty name means that a default made from the path is used:
 * "root" for this path, "release notes" for `docs/release_notes`.
 */
const NOTHING_CHOSEN: NewCloudAccess = {
  intent: 'git',
  path: '',
  name: '',
  max_mode: 'r',
  hasAgent: false,
};

interface CloudCreateAccessDialogProps {
  readonly projectId: string;
  /**
   * Decides what the form shows, such as hidden fields and the locked switch. It does not decide
   * what is created, since the scopes and endpoints are asked for again on submit.
   */
  readonly records: CloudAccessRecords;
  /**
   * Called by Cancel and by closing the dialog. A successful create calls `onCreated` alone.
   */
  readonly onClose: () => void;
  /** Gets the row to show. */
  readonly onCreated: (rowId: string) => void;
}

/** Opens a folder of the project to people or agents: what for, which one, and what they may do there. */
export function CloudCreateAccessDialog(props: CloudCreateAccessDialogProps): ReactNode {
  const { projectId, records, onClose, onCreated } = props;
  const { t } = useLocalization();
  // The key holds the project id, so that a folder chosen in one project does not turn up in the
  // draft of another.
  const { fields, edit, discard } = useDraft(`new access ${projectId}`, NOTHING_CHOSEN);
  const { run, waits, isBusy, failure } = useCloudChange();
  // Carries the row id out of the callback given to `run`, whose own result is used just as a sign
  // of success. State would not do: after the await, `create` would still see the value of the
  // render it was started in.
  const created = useRef('');
  const { intent, path, name, max_mode: mode } = fields;
  // Derived and not written to the draft: going from `agent` back to `git` brings back whatever
  // the switch was set to before. `createCloudAccessScope` gets the raw fields and applies the
  // same "or agent" rule itself, so the two must stay in step.
  const hasAgent = fields.hasAgent || intent === 'agent';
  const existing = findScopeAt(records.scopes, path);
  // Locks the switch in its on position, as this dialog can add an agent endpoint but not remove
  // one. It also tells whether there is anything left to make: for an open folder that has its
  // agent, or for which none is wanted, the submit button offers to open the access instead of
  // creating it.
  const alreadyHasAgent = existing !== null && findAgentOf(existing, records.mcpEndpoints) !== undefined;
  // Normalized, because the tree looks its rows up by exact string.
  const existingPaths = new Set(records.scopes.map((scope) => normalizeCloudAccessPath(scope.path)));

  // Without `preventDefault` the browser would submit the form itself and load a new page.
  async function create(event: FormEvent): Promise<void> {
    event.preventDefault();
    // The same condition disables the submit button. It covers a running change as well as being
    // offline, which is why the offline note further down also asks for `!isBusy`.
    if (waits) return;
    const isMade = await run(async (request) => {
      created.current = await createCloudAccessScope(request, projectId, fields);
    });
    // After a failure the dialog stays open with its draft, and the message comes from `failure`.
    // Trying again is fine even if the scope was made and the endpoint was not: the scope is then
    // found by its path and reused.
    if (!isMade) return;
    discard();
    onCreated(created.current);
  }

  // While the change runs there is no way to close: the dialog gets no handler, and the close and
  // Cancel buttons are disabled.
  return (
    <DesktopDialog onClose={isBusy ? undefined : onClose}>
      <DesktopDialogSurface ariaLabel={t('cloud.access.new')} width={680} className="cloud-create-access">
        <form onSubmit={(event) => void create(event)}>
          <DesktopDialogHeader title={t('cloud.access.new')} onClose={onClose} closeDisabled={isBusy} />
          <div className="desktop-dialog-body desktop-dialog-fields" data-mv-scrollbar="content">
            <CloudCreateAccessIntent value={intent} onChange={(next) => edit({ intent: next })} />
            <div>
              <span className="mv-field__label">{t('cloud.access.create.folder')}</span>
              <CloudCreateAccessTree
                projectId={projectId}
                selectedPath={path}
                existingPaths={existingPaths}
                onSelect={(next) => edit({ path: next })}
              />
            </div>
            {existing === null && (
              <>
                <Field label={t('cloud.common.name')}>
                  <Input
                    dir="auto"
                    placeholder={defaultCloudAccessName(path)}
                    value={name}
                    onChange={(event) => edit({ name: event.target.value })}
                  />
                </Field>
                <SegmentedControl
                  label={t('cloud.scope.permissionAria')}
                  value={mode}
                  options={[
                    { value: 'r', label: t('cloud.scope.readOnly') },
                    { value: 'rw', label: t('cloud.scope.readWrite') },
                  ]}
                  onChange={(next) => edit({ max_mode: next })}
                />
              </>
            )}
            <div className="cloud-create-access-method">
              <div>
                <strong>{t('cloud.access.method.mcp.title')}</strong>
                <small>
                  {t(
                    alreadyHasAgent
                      ? 'cloud.access.create.alreadyEnabled'
                      : 'cloud.access.create.method.mcpDescription',
                  )}
                </small>
              </div>
              <DesktopSettingsSwitch
                label={t('cloud.access.method.mcp.title')}
                checked={alreadyHasAgent || hasAgent}
                disabled={alreadyHasAgent || intent === 'agent'}
                onChange={(checked) => edit({ hasAgent: checked })}
              />
            </div>
            {waits && !isBusy && <p role="status">{t('cloud.offline')}</p>}
            {failure && (
              <p className="desktop-dialog-error" role="alert" dir="auto">
                {t('cloud.message.create-access-failed', { detail: explainCloudFailure(failure, t) })}
              </p>
            )}
          </div>
          <footer className="desktop-dialog-footer">
            <Button
              disabled={isBusy}
              onClick={() => {
                // Cancel throws the choices away, whereas closing by the header calls `onClose`
                // alone and leaves the draft as it is.
                discard();
                onClose();
              }}
            >
              {t('common.action.cancel')}
            </Button>
            <Button tone="primary" type="submit" disabled={waits}>
              {t(
                isBusy
                  ? 'cloud.access.create.creating'
                  : existing && (alreadyHasAgent || !hasAgent)
                    ? 'cloud.access.create.openThisAccess'
                    : 'cloud.access.create.create',
              )}
            </Button>
          </footer>
        </form>
      </DesktopDialogSurface>
    </DesktopDialog>
  );
}

interface CloudCreateAccessIntentProps {
  readonly value: CloudAccessIntent;
  readonly onChange: (intent: CloudAccessIntent) => void;
}

/**
 * A radio group that keeps no state of its own: the checked option follows `value`, and a choice
 * goes up through `onChange`.
 */
function CloudCreateAccessIntent({ value, onChange }: CloudCreateAccessIntentProps): ReactNode {
  const { t } = useLocalization();
  return (
    <fieldset className="cloud-create-access-intents">
      <legend className="mv-field__label">{t('cloud.access.create.intentQuestion')}</legend>
      {CLOUD_CREATE_ACCESS_INTENTS.map((id) => {
        // The capital letter matters, since JSX would take a lowercase name for an HTML element.
        const Icon = CLOUD_ACCESS_ICONS[ICON_OF[id]];
        // The unsupported intent stays in the list but can't be chosen, and a "coming soon" text
        // takes the place of its preview.
        const isSoon = id === UNSUPPORTED_INTENT;
        return (
          <label key={id} className={joinClassNames(value === id && 'is-chosen')}>
            <input
              type="radio"
              name="cloud-access-intent"
              checked={value === id}
              disabled={isSoon}
              onChange={() => onChange(id)}
            />
            <Icon size={16} strokeWidth={1.75} aria-hidden />
            <span>
              <strong>{t(`cloud.access.create.intent.${id}.label`)}</strong>
              <small>
                {isSoon ? t('cloud.common.comingSoon') : t(`cloud.access.create.intent.${id}.preview`)}
              </small>
              {EXAMPLES[id] !== undefined && <code dir="ltr">{EXAMPLES[id]}</code>}
            </span>
          </label>
        );
      })}
    </fieldset>
  );
}
