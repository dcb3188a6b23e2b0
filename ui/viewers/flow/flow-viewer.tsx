/*
 * Shows a flow document and turns what is done to it into edits. The text is parsed into a model
 * that keeps the document, its error and its revision; rows are drawn from that model, and their
 * actions go back through edit as functions from one flow to the next. Because a change may remove
 * or create the row that should have the focus, the edit notes the wanted control and a layout
 * effect focuses it after drawing. Groups of steps that nobody has come near are drawn as
 * placeholders.
 */
import { Play, Plus } from 'lucide-react';
import { useLayoutEffect, useMemo, useRef, useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { useStructuredDocumentModel } from '../../documents/models/use-structured-document-model.ts';
import { Button, IconButton } from '../../kit/controls/button.tsx';
import { useStableEventCallback } from '../../kit/hooks/use-stable-event-callback.ts';
import type { PresetViewerRenderContext } from '../viewer-contract.ts';
import { getFlowDefaults } from './flow-defaults.ts';
import {
  compileZodirAdozRun,
  createDefaultZodirAdozDocument,
  parseZodirAdozDocument,
  serializeZodirAdozDocument,
  type ZodirAdozDocument,
} from './flow-document.ts';
import {
  appendStep,
  changeStep,
  deleteStep,
  duplicateStep,
  moveStepBeside,
  moveStepBy,
} from './flow-edits.ts';
import { ZodirAdozStepRow, type StepActions } from './flow-step-row.tsx';
import { UndrawnSteps } from './undrawn-steps.tsx';
import { useStepDrag } from './use-step-drag.ts';
import './flow.css';

/** Long flows are drawn in groups, each when somebody comes near. */
const GROUP_SIZE = 50;

/** Shows a flow as a column of steps, to write, order and check. */
export default function ZodirAdozViewer(context: PresetViewerRenderContext): ReactNode {
  const { document, content, canEdit, workspaceRoot } = context;
  const { t } = useLocalization();
  const defaults = getFlowDefaults(document.name, t);
  const { state, edit, reset, onHistoryKeyDown } = useStructuredDocumentModel<ZodirAdozDocument>({
    kind: 'zodiradoz',
    documentId: document.path,
    content,
    canEdit,
    // A failed parse still gives a document to show, with the error beside it.
    parse(text) {
      const result = parseZodirAdozDocument(text, defaults);
      return { document: result.document, error: result.ok ? null : result.error };
    },
    serialize: serializeZodirAdozDocument,
  });
  const { steps } = state.document;
  // An error locks the steps as well: what they show is not what the file says, and an edit would
  // write it over the unreadable text.
  const isReadOnly = !canEdit || state.error !== null;
  const region = useRef<HTMLDivElement>(null);
  // The count is kept with the revision it was made for and shown only while that is the current
  // one, so no edit has to clear it.
  const [check, setCheck] = useState<{ readonly revision: string; readonly enabledSteps: number }>();
  // Groups are only ever added, so a step once drawn does not turn back into a placeholder when
  // scrolled away.
  const [drawnGroups, setDrawnGroups] = useState<ReadonlySet<number>>(() => new Set([0]));
  // Hands over ids rather than indexes, so a drop finds its steps even if the flow has changed
  // during the drag.
  const drag = useStepDrag((stepId, targetId, position) =>
    edit((flow) => moveStepBeside(flow, stepId, targetId, position)),
  );

  /** Where the focus goes once the change is drawn; it would be lost with the row that had it. */
  const nextFocus = useRef<{ readonly stepId: string; readonly control: string }>(null);
  // Has no dependency list, as any drawing may be the one that brings the wanted row; most find
  // nothing to do.
  useLayoutEffect(() => {
    if (!nextFocus.current) return;
    const { stepId, control } = nextFocus.current;
    // Cleared before focusing, so that a later drawing does not pull the focus back.
    nextFocus.current = null;
    const rows = region.current!.querySelectorAll<HTMLElement>('.flow-step');
    // Compares the ids as plain strings, which spares escaping them for a selector.
    const row = [...rows].find(({ dataset }) => dataset['stepId'] === stepId);
    row?.querySelector<HTMLElement>(control)?.focus();
  });

  const editSteps = useStableEventCallback(edit);
  // Depends only on the stable callback, so the rows get the same object each time and memo can do
  // its work.
  const actions = useMemo<StepActions>(
    () => ({
      write: (id, prompt) => editSteps((flow) => changeStep(flow, id, { prompt }), `prompt of ${id}`),
      chooseAgent: (id, agent) => editSteps((flow) => changeStep(flow, id, { agent })),
      setEnabled: (id, enabled) => editSteps((flow) => changeStep(flow, id, { enabled })),
      duplicate: (id) => editSteps((flow) => duplicateStep(flow, id)),
      moveBy: (id, offset) => editSteps((flow) => moveStepBy(flow, id, offset)),
      delete(id) {
        editSteps((flow) => {
          const next = deleteStep(flow, id);
          // The last step cannot be deleted; the focus then stays where it is.
          if (next === flow) return flow;
          const index = flow.steps.findIndex((step) => step.id === id);
          // The index now belongs to the step that followed. In A B C, deleting B gives C, and
          // deleting C falls back to B. At least one step is left, so there is always a neighbour.
          const neighbour = next.steps[index] ?? next.steps.at(-1)!;
          // On a delete button, the focus goes to the neighbour's, so that several steps can be
          // deleted by keyboard. Elsewhere in the deleted row, it goes to the region. In another
          // row it is left alone, and whoever writes there can go on.
          const focused = region.current!.querySelector(':focus');
          if (focused?.matches('.flow-delete'))
            nextFocus.current = { stepId: neighbour.id, control: '.flow-delete' };
          else if (focused?.closest(`[data-step-id="${CSS.escape(id)}"]`)) region.current!.focus(); // for undo
          return next;
        });
      },
    }),
    [editSteps],
  );

  function add(): void {
    // The new step gets the index steps.length: with 50 steps that is 50, in group 1, which did
    // not exist before. Without drawing that group there would be no textarea to focus.
    draw(Math.floor(steps.length / GROUP_SIZE));
    edit((flow) => {
      const next = appendStep(flow);
      nextFocus.current = { stepId: next.steps.at(-1)!.id, control: 'textarea' };
      return next;
    });
  }

  function draw(group: number): void {
    // A new set, because React skips the drawing when the state is the same object.
    setDrawnGroups((drawn) => new Set(drawn).add(group));
  }

  function renderGroup(group: number): ReactNode {
    // With 120 steps, group 2 starts at 100, has 20 members, and numbers them from 101.
    const first = group * GROUP_SIZE;
    const members = steps.slice(first, first + GROUP_SIZE);
    if (!drawnGroups.has(group)) {
      return <UndrawnSteps key={`group ${group}`} count={members.length} onNear={() => draw(group)} />;
    }
    return members.map((step, index) => (
      <ZodirAdozStepRow
        key={step.id}
        step={step}
        number={first + index + 1}
        isReadOnly={isReadOnly}
        isDragged={drag.draggedId === step.id}
        dropPosition={drag.target?.stepId === step.id ? drag.target.position : null}
        workspaceRoot={workspaceRoot}
        actions={actions}
      />
    ));
  }

  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- the keys are those of its fields
    <div
      ref={region}
      className="flow"
      role="region"
      aria-label={t('editor.zodiradoz.ariaLabel')}
      tabIndex={-1} // a press beside the steps leads the keys here, for undo
      data-mv-scrollbar="content"
      onKeyDown={onHistoryKeyDown}
    >
      <div className="flow-column">
        <div className="flow-bar">
          {check?.revision === state.revision && (
            <span role="status">
              {check.enabledSteps === 0
                ? t('editor.zodiradoz.noEnabledPrompts')
                : t('editor.zodiradoz.stepsReady', { count: check.enabledSteps })}
            </span>
          )}
          <Button
            leadingIcon={<Play size={14} strokeWidth={1.75} aria-hidden />}
            disabled={state.error !== null}
            onClick={() => {
              // The compiled run is used here only for its count of steps.
              const { enabledSteps } = compileZodirAdozRun(state.document);
              setCheck({ revision: state.revision, enabledSteps });
            }}
          >
            {t('editor.zodiradoz.run')}
          </Button>
        </div>
        {state.error !== null && (
          <div className="flow-failure" role="alert">
            <p>{t('editor.zodiradoz.parseFailedDetail', { detail: bidiIsolate(state.error) })}</p>
            {canEdit && (
              <Button
                onClick={() => {
                  reset(createDefaultZodirAdozDocument(defaults));
                  region.current!.focus(); // the button goes, and undo brings the old text back
                }}
              >
                {t('editor.zodiradoz.resetTemplate')}
              </Button>
            )}
          </div>
        )}
        <div className="flow-steps" {...drag.handlers}>
          {/* One flat list: a step keeps its focus when it moves into the next group. */}
          {Array.from({ length: Math.ceil(steps.length / GROUP_SIZE) }, (_, group) =>
            renderGroup(group),
          ).flat()}
        </div>
        <IconButton
          className="flow-add"
          icon={<Plus size={15} strokeWidth={1.75} aria-hidden />}
          label={t('editor.zodiradoz.addStep')}
          disabled={isReadOnly}
          onClick={add}
        />
      </div>
    </div>
  );
}
