/*
 * Turns the sidebar model into a stack of collapsible lists: conflicts or an unfinished operation
 * first, then staged, unstaged, committed and incoming files. A render builds an array of
 * sections, leaving out those the model does not call for, and then draws it with a drag handle
 * between two open neighbours. Clicks go out as calls on the controller or to the owner's
 * callbacks. Local state holds the conflicted file that a question is open about, while the layout
 * preference remembers which sections were folded or unfolded.
 */
import { Fragment, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { GitConflictState, GitSourceControlResource } from '#shared/git/workspace-git-status.ts';
import { SidebarResizeHandle } from '#ui/kit/panes/sidebar-resize-handle.tsx';
import { usePreference } from '../../preferences/preference.ts';
import { gitSidebarLayout } from '../display-mode.ts';
import type { GitController, GitOperation } from '../git-controller.ts';
import type { WorkingFileSelection } from '../selected-change.ts';
import type { GitPrimaryAction, SourceControlSidebarModel } from '../sidebar-model.ts';
import { ConflictQuestion } from './conflict-question.tsx';
import { GitLocalSection } from './disclosure-section.tsx';
import { GitOperationButton, OPERATION_ICONS } from './operation-button.tsx';
import { RepositoryOperation } from './repository-operation.tsx';
import { ResourceList } from './resource-list.tsx';
import { useResizableGitSections, type GitSectionSize } from './use-resizable-git-sections.ts';

interface ChangesSectionsProps {
  readonly model: SourceControlSidebarModel;
  /** What a pull would bring. */
  readonly incoming: readonly GitSourceControlResource[];
  readonly operation: GitOperation | null;
  readonly isBusy: boolean;
  /**
   * At most one button is marked as primary. 'sync' and null match no button here, and 'push' also
   * marks the committed section's button when it publishes.
   */
  readonly primary: 'continue' | 'commit' | 'stage-and-commit' | 'sync' | 'push' | null;
  readonly selection: WorkingFileSelection | null;
  readonly onSelect: (selection: WorkingFileSelection) => void;
  readonly onDiscard: (resources: readonly GitSourceControlResource[]) => void;
  readonly actions: GitController;
}

/**
 * The id and the row count come from GitSectionSize, so one object serves the header, the list and
 * the resizing. A section fills in at most one of count and resources, since the header would
 * print both.
 */
interface Section extends GitSectionSize {
  readonly title: string;
  readonly count?: number;
  readonly resources?: readonly GitSourceControlResource[];
  readonly context?: string;
  readonly action?: ReactNode;
  /** Stands above the body, at its own height. */
  readonly note?: ReactNode;
  readonly body: ReactNode;
}

/** Closed until somebody wants to know. */
const CLOSED_AT_FIRST: readonly string[] = ['incoming', 'committed'];

/** The lists of changed files, one above the other. */
export function ChangesSections(props: ChangesSectionsProps): ReactNode {
  const { model, incoming, operation, isBusy, primary, selection, onSelect, onDiscard, actions } = props;
  const { t } = useLocalization();
  const { toggledSections: toggled } = usePreference(gitSidebarLayout);
  // The preference holds departures from the default, not the open sections. Untouched 'staged'
  // gives false === false, so it is open; untouched 'incoming' gives true === false, so it is
  // closed, and once its id is in the list true === true opens it.
  const isExpanded = (id: string): boolean => CLOSED_AT_FIRST.includes(id) === toggled.includes(id);
  const { mergeResources, stagedResources, workingResources, committedResources, sectionContext } = model;

  const stage = ({ path }: GitSourceControlResource): void => void actions.stagePaths([path]);
  /** A file that does not look resolved. */
  const [doubtful, setDoubtful] = useState<{
    readonly resource: GitSourceControlResource;
    readonly state: Exclude<GitConflictState, 'decided'>;
  } | null>(null);
  // Reads the state of the conflict before staging, because staging is what marks a file as
  // resolved for Git. A 'decided' file is staged at once, null does nothing, and any other state
  // opens the question.
  async function resolve(resource: GitSourceControlResource): Promise<void> {
    const state = await actions.readConflict(resource.path);
    if (state === 'decided') stage(resource);
    else if (state !== null) setDoubtful({ resource, state });
  }
  const rowActions = {
    // Conflicted files take the detour through resolve, so staging one may lead to a question
    // first.
    onStage: (resource: GitSourceControlResource) =>
      resource.conflict ? void resolve(resource) : stage(resource),
    onUnstage: ({ path }: GitSourceControlResource) => void actions.unstagePaths([path]),
    onDiscard: (resource: GitSourceControlResource) => onDiscard([resource]),
    knowsStaging: model.professionalMode,
  };
  // Builds the list for one section. Without an origin its rows get the stage, unstage and discard
  // actions and are disabled while busy; with 'remote' or 'committed' they get neither and can
  // just be selected.
  const list = (
    label: string,
    resources: readonly GitSourceControlResource[],
    origin?: 'remote' | 'committed',
  ): ReactNode => (
    <ResourceList
      {...{ label, resources, origin, selection }}
      onSelect={(selected) => {
        // The file itself shows nothing of such a conflict.
        const deleted = resources.find(({ path, deletedBy }) => deletedBy && path === selected.path);
        // Goes through the same check as staging, so a click on such a row can stage the file or
        // ask about it, and onSelect is not called.
        if (deleted) void resolve(deleted);
        else onSelect(selected);
      }}
      {...(!origin && { actions: rowActions, disabled: isBusy })}
    />
  );
  // Gives null when the model offers no action, which leaves the header without a button. While
  // 'stage-commit' runs, the commit button takes that name as its loading key, so that it matches
  // the running operation.
  const button = (action: GitPrimaryAction | null, isPrimary: boolean, onClick: () => void): ReactNode =>
    action && (
      <GitOperationButton
        {...action}
        icon={action.icon === 'upload' ? OPERATION_ICONS.upload : undefined}
        // Everything is staged by then, and the other button gone.
        loadingKey={action.kind === 'commit' && operation === 'stage-commit' ? operation : action.kind}
        operation={operation}
        primary={isPrimary}
        disabled={action.disabled || isBusy}
        onClick={onClick}
      />
    );

  const sections: Section[] = [];
  // An operation can still be unfinished when no conflict is left. The section then stays for its
  // note and button, under another title and without a count.
  if (model.hasConflicts || model.repositoryOperation) {
    sections.push({
      id: 'merge',
      title: t(model.hasConflicts ? 'source-control.section.merge' : 'source-control.section.unfinished'),
      ...(model.hasConflicts && { count: mergeResources.length }),
      context: sectionContext.merge,
      rows: mergeResources.length,
      action: button(model.operationPrimaryAction, primary === 'continue', () => {
        void actions.continueOperation();
      }),
      note: (
        <RepositoryOperation
          operation={model.repositoryOperation}
          hasConflicts={model.hasConflicts}
          isAborting={operation === 'abort'}
          disabled={isBusy}
          onAbort={() => void actions.abortOperation()}
        />
      ),
      body: list(t('source-control.section.merge'), mergeResources),
    });
  }
  if (model.showStagedSection) {
    const title = t('source-control.section.staged');
    sections.push({
      id: 'staged',
      title,
      resources: stagedResources,
      context: sectionContext.staged,
      rows: stagedResources.length,
      action: button(model.stagedPrimaryAction, primary === 'commit', () => void actions.commitStaged()),
      body: list(title, stagedResources),
    });
  }
  if (model.showUnstagedSection) {
    const title = t(
      model.showStagedSection ? 'source-control.section.unstaged' : 'source-control.section.changed',
    );
    // This button is built directly and not through button(), so it is there even when the model
    // does not allow the action. It is then disabled and carries a different title.
    sections.push({
      id: 'unstaged',
      title,
      resources: workingResources,
      context: sectionContext.unstaged,
      rows: workingResources.length,
      action: (
        <GitOperationButton
          label={t(
            model.professionalMode ? 'source-control.action.stageCommit' : 'source-control.sync.commit',
          )}
          title={t(
            model.showStageAndCommitAction
              ? 'source-control.action.stageCommitTitle'
              : 'source-control.sync.resolveBeforeSync',
          )}
          loadingLabel={t('source-control.action.committing')}
          loadingKey="stage-commit"
          operation={operation}
          primary={primary === 'stage-and-commit'}
          disabled={isBusy || !model.showStageAndCommitAction}
          onClick={() => void actions.stageAndCommit()}
        />
      ),
      body: list(title, workingResources),
    });
  }
  if (model.showCommittedSection) {
    const action = model.committedPrimaryAction;
    // A missing action counts as published too. A 'publish' action changes the heading, drops the
    // count and its words, and makes the click call publish() instead of push().
    const isPublished = action?.kind !== 'publish';
    const title = t(isPublished ? 'source-control.section.committed' : 'source-control.section.unpublished');
    sections.push({
      id: 'committed',
      title,
      ...(isPublished && { count: model.committedCount, context: sectionContext.committed }),
      rows: committedResources.length,
      action: button(action, primary === 'push', () => {
        void (action?.kind === 'publish' ? actions.publish() : actions.push());
      }),
      body: list(title, committedResources, 'committed'),
    });
  }
  if (incoming.length > 0) {
    const title = t('source-control.section.incoming');
    sections.push({
      id: 'incoming',
      title,
      resources: incoming,
      rows: incoming.length,
      body: list(title, incoming, 'remote'),
    });
  }

  // The key joins id and row count, for example 'staged3,unstaged12', so it changes when a section
  // comes, goes or gets another number of rows. Folding a section does not change it.
  const resizing = useResizableGitSections(sections.map(({ id, rows }) => `${id}${rows}`).join());
  return (
    <div ref={resizing.sidebarListRef} className="git-sections">
      {doubtful && (
        <ConflictQuestion
          path={doubtful.resource.path}
          state={doubtful.state}
          onCancel={() => setDoubtful(null)}
          onStage={() => {
            // The handler keeps the value of its own render, so doubtful still holds the resource
            // on the next line although the state has just been cleared.
            setDoubtful(null);
            stage(doubtful.resource);
          }}
          onChoose={(version) => {
            // The question closes at once and does not wait for the controller to finish.
            setDoubtful(null);
            void actions.resolveConflict(doubtful.resource.path, version);
          }}
        />
      )}
      {sections.map(({ id, rows, note, body, ...header }, index) => {
        const expanded = isExpanded(id);
        // Undefined for the first section, which therefore gets no handle. Otherwise the split is
        // named after both ids, upper one first, such as 'staged:unstaged', and is compared with
        // activeResizeSplit in that form.
        const above = sections[index - 1];
        const split = above && `${above.id}:${id}`;
        return (
          <Fragment key={id}>
            {above && expanded && isExpanded(above.id) && (
              <SidebarResizeHandle
                className="git-section-resizer"
                orientation="horizontal"
                label={t('source-control.sidebar.resize')}
                resizing={resizing.activeResizeSplit === split}
                value={resizing.getSplit(above.id, id)}
                data-previous-panel={above.id}
                data-next-panel={id}
                onPointerDown={resizing.beginPanelResize}
                onKeyboardResize={(intent, accelerated) =>
                  resizing.resizePanelsByKeyboard(above.id, id, intent, accelerated)
                }
              />
            )}
            <GitLocalSection
              {...header}
              expanded={expanded}
              onToggle={() =>
                gitSidebarLayout.set({
                  toggledSections: toggled.includes(id)
                    ? toggled.filter((other) => other !== id)
                    : [...toggled, id],
                })
              }
            >
              {note}
              <div
                ref={resizing.setPanelRef(id)}
                className="git-section-list"
                style={resizing.getPanelStyle({ id, rows })}
              >
                {body}
              </div>
            </GitLocalSection>
          </Fragment>
        );
      })}
    </div>
  );
}
