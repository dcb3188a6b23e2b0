/*
 * Lists the project's conversations that are not open at the moment and lets the user search,
 * reopen, archive or delete them. useHistory supplies the sessions and the failures by agent. The
 * sessions are narrowed first by the open ids and then by the search text, and each one left
 * becomes a PastConversation row. Archiving and deleting go through desktop, after which a row is
 * dropped or the list is asked for again. The user can also allow discovery of chat history here,
 * which is kept as a preference.
 */
import { Archive, ArchiveRestore, ArrowLeft, CircleAlert, RefreshCw, Search, Trash2 } from 'lucide-react';
import { useEffect, useRef, useState, useSyncExternalStore, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { failureOf } from '#shared/coded-error.ts';
import type { AgentSessionListItem } from '#shared/agents/contract/requests.ts';
import { BUILT_IN_AGENT } from '#shared/agents/models/model-lease.ts';
import type { ProjectSessionContext } from '#shared/projects/project-session-contract.ts';
import type {
  WorkbenchCreationRecipe,
  WorkbenchItemContribution,
} from '#ui/auxiliary-workbench/workbench-item.ts';
import { holdsWords } from '#ui/core/holds-words.ts';
import { Button, IconButton } from '#ui/kit/controls/button.tsx';
import { PulseGridLoader } from '#ui/kit/controls/loading-indicator.tsx';
import { useFocusOnNextRow } from '#ui/kit/hooks/use-focus-on-next-row.ts';
import { AgentBrandMark } from '../agent-brand-mark.tsx';
import type { AgentDesktop } from '../conversation/agent-conversation.ts';
import { forgetWords } from '../conversation/kept-words.ts';
import { failureText } from '../failure-text.ts';
import { usePreference } from '../../preferences/preference.ts';
import { agentPreferences } from '../../preferences/preferences.ts';
import { DeleteConversationDialog } from './delete-conversation-dialog.tsx';
import './history-browser.css';
import { useHistory } from './use-history.ts';

interface HistoryBrowserProps {
  readonly desktop: AgentDesktop;
  readonly project: ProjectSessionContext;
  /**
   * Conversations with these ids are left out of the list and counted in the footer instead.
   */
  readonly openIds: readonly string[];
  /** Some are found only while this is open. */
  readonly installed: WorkbenchItemContribution['recipes'];
  readonly onOpen: (runtimeId: string, sessionId: string) => void;
  readonly onBack: () => void;
}

/** Conversations that were closed, in this project and an earlier day. */
export function HistoryBrowser({
  desktop,
  project,
  openIds,
  installed,
  onOpen,
  onBack,
}: HistoryBrowserProps): ReactNode {
  const { t } = useLocalization();
  // The subscription renders this again when the recipes change, so that a new agent joins the
  // runtime ids below and gives its label to rows and failures.
  const agents = useSyncExternalStore(installed.subscribe, installed.getSnapshot);
  const [includeArchived, setIncludeArchived] = useState(false);
  const history = useHistory({
    desktop,
    project,
    runtimeIds: agents.map(({ id }) => id).filter((id) => id !== BUILT_IN_AGENT), // all of it is known here
    includeArchived,
  });
  const { sessions, failures, isLooking, hasMore, look, lookFurther, drop } = history;
  const { chatHistoryDiscoveryEnabled: isAllowed } = usePreference(agentPreferences);
  const searchField = useRef<HTMLInputElement>(null);
  const [search, setSearch] = useState('');
  const list = useRef<HTMLUListElement>(null);
  const keepFocus = useFocusOnNextRow(list, 'li');
  /** Why one could not be put into the archive, or taken out of it. */
  const [refusal, setRefusal] = useState('');
  // The conversation whose deletion is being confirmed, or null while no dialog is shown.
  const [deleted, setDeleted] = useState<AgentSessionListItem | null>(null);

  useEffect(() => searchField.current?.focus(), []);

  // Of 5 sessions with 2 open, closed holds 3 and openCount is 2. A search that fits one of them
  // leaves 1 in shown. The count and isEmpty are taken before the search, so typing neither
  // changes the count nor moves the permission block.
  const closed = (sessions ?? []).filter(({ id }) => !openIds.includes(id));
  const shown = closed.filter(({ title }) => holdsWords(title, search));
  const openCount = (sessions?.length ?? 0) - closed.length;
  // Null means that there is no result yet, which is not the same as an empty one: the text for an
  // empty list waits until sessions are there.
  const isEmpty = sessions !== null && closed.length === 0;
  // Falls back to a general name when no recipe has this id, so that messages can still name
  // someone.
  const nameOf = (runtimeId: string) => agents.find(({ id }) => id === runtimeId)?.label ?? t('agent.name');

  // Turns the archived state round. A rejection ends here as a text in the footer, so callers need
  // not handle one.
  async function archive({ id: sessionId, isArchived, runtimeId }: AgentSessionListItem): Promise<void> {
    // This is the one place where a former refusal is cleared. Refreshing or deleting leaves it
    // standing.
    setRefusal('');
    try {
      await desktop.archiveAgentSession({ sessionId, isArchived: !isArchived, projectContext: project });
      // Restoring asks for the list again, while archiving drops the row without a new look. After
      // a failure the list is asked for again too.
      if (isArchived) look();
      else drop(sessionId);
    } catch (error) {
      setRefusal(failureText(failureOf(error), t, nameOf(runtimeId)));
      look();
    }
  }

  // This is either false or the block itself, so it can be tested as well as rendered. It stands
  // above the list when that is empty, where it also replaces the empty text, and in the footer
  // otherwise. The data attribute is undefined rather than false because React would write false
  // out as a value.
  const permission = !isAllowed && agents.length > 0 && (
    <div className="agent-history-permission" data-alone={isEmpty || undefined}>
      <span>{t('agent.history.permission.question')}</span>
      <Button
        onClick={() => {
          // Once allowed, the block disappears together with the button that was pressed, so the
          // focus is moved to the search field and the keyboard keeps its place.
          agentPreferences.set({ chatHistoryDiscoveryEnabled: true });
          look();
          searchField.current?.focus();
        }}
      >
        {t('agent.history.permission.allow')}
      </Button>
    </div>
  );
  return (
    <div className="agent-history">
      <header>
        <IconButton
          label={t('agent.history.back')}
          icon={<ArrowLeft className="mv-directional-icon" size={14} strokeWidth={1.75} aria-hidden />}
          onClick={onBack}
        />
        <div className="mv-input">
          <Search size={14} strokeWidth={1.75} aria-hidden />
          <input
            ref={searchField}
            type="search"
            dir="auto"
            value={search}
            aria-label={t('agent.history.search')}
            placeholder={t('agent.history.search')}
            onChange={({ target }) => setSearch(target.value)}
          />
        </div>
        <IconButton
          label={t('agent.history.archived')}
          aria-pressed={includeArchived}
          icon={<Archive size={14} strokeWidth={1.75} aria-hidden />}
          onClick={() => {
            setIncludeArchived(!includeArchived);
            look();
          }}
        />
        <IconButton
          label={t('common.action.refresh')}
          icon={
            isLooking ? (
              <PulseGridLoader size="xs" ariaHidden />
            ) : (
              <RefreshCw size={14} strokeWidth={1.75} aria-hidden />
            )
          }
          onClick={look}
        />
      </header>
      {isEmpty && permission}
      <ul ref={list} data-mv-scrollbar="panel" aria-busy={isLooking} {...keepFocus}>
        {shown.map((session) => (
          <PastConversation
            key={session.id}
            session={session}
            agent={agents.find(({ id }) => id === session.runtimeId)}
            onOpen={() => onOpen(session.runtimeId, session.id)}
            onArchive={() => void archive(session)}
            onDelete={() => setDeleted(session)}
          />
        ))}
        {sessions !== null && shown.length === 0 && !isLooking && !(isEmpty && permission) && (
          <li className="agent-history-empty">{t('agent.history.empty')}</li>
        )}
      </ul>
      <footer>
        {refusal !== '' && (
          <p role="alert" dir="auto">
            {refusal}
          </p>
        )}
        {(openCount > 0 || hasMore) && (
          <p>
            <span>{openCount > 0 && t('agent.history.open', { count: openCount })}</span>
            {hasMore && (
              <Button isCompact disabled={isLooking} onClick={lookFurther}>
                {t('agent.history.more')}
              </Button>
            )}
          </p>
        )}
        {Object.entries(failures).map(([runtimeId, failure]) => {
          // Failures are keyed by runtime id, so each agent that failed gets a notice of its own,
          // and the list stays visible beside them. The reason is folded away under the summary.
          const agentName = nameOf(runtimeId);
          return (
            <details key={runtimeId} role="alert">
              <summary>
                <CircleAlert size={13} strokeWidth={1.75} aria-hidden />
                {t('agent.history.failed', { agent: bidiIsolate(agentName) })}
              </summary>
              <p dir="auto">{failureText(failure, t, agentName)}</p>
            </details>
          );
        })}
        {!isEmpty && permission}
      </footer>
      {deleted && (
        <DeleteConversationDialog
          conversation={deleted}
          explain={(error) => failureText(failureOf(error), t, nameOf(deleted.runtimeId))}
          onClose={() => setDeleted(null)}
          onDelete={async (deleteNative) => {
            // The kept words and the row go only after the deletion has succeeded. If it is
            // rejected, both stay, and the error passes to the dialog, which explains it and
            // remains open. After a success the dialog calls onClose, which clears the
            // conversation here.
            await desktop.deleteAgentSession({
              sessionId: deleted.id,
              deleteNative,
              projectContext: project,
            });
            forgetWords(deleted.id);
            drop(deleted.id);
          }}
        />
      )}
    </div>
  );
}

interface PastConversationProps {
  readonly session: AgentSessionListItem;
  /**
   * Undefined when no recipe has the session's runtime id. The row then uses that id for both the
   * mark and its label.
   */
  readonly agent: WorkbenchCreationRecipe | undefined;
  readonly onOpen: () => void;
  readonly onArchive: () => void;
  readonly onDelete: () => void;
}

/**
 * Renders one row, with a wide button that opens the conversation and two small ones for archiving
 * and deleting. It keeps no state and hands each action to HistoryBrowser, which has bound the
 * session to the callbacks.
 */
function PastConversation({ session, agent, onOpen, onArchive, onDelete }: PastConversationProps): ReactNode {
  const { t, formatDate } = useLocalization();
  const { title, updatedAt, runtimeId, isArchived } = session;
  // The icon shows what a press will do, not the present state, and agrees with the label chosen
  // below.
  const ArchiveIcon = isArchived ? ArchiveRestore : Archive;
  // Date.parse gives NaN for text it cannot read, and NaN is not greater than 0. Such a row, like
  // one dated at the start of the Unix epoch, is shown without a time.
  const isDated = Date.parse(updatedAt) > 0; // some agents do not tell
  return (
    <li data-archived={isArchived || undefined}>
      <button type="button" title={title} onClick={onOpen}>
        <AgentBrandMark iconKey={agent?.iconKey ?? runtimeId} label={agent?.label ?? runtimeId} size={16} />
        <span dir="auto">{title}</span>
        {isDated && (
          <time dateTime={updatedAt} title={formatDate(updatedAt, { dateStyle: 'full' })}>
            {formatDate(updatedAt, {
              month: 'short',
              day: 'numeric',
              hour: 'numeric',
              minute: '2-digit',
            })}
          </time>
        )}
      </button>
      <span className="agent-history-actions">
        <IconButton
          label={t(isArchived ? 'agent.history.unarchive' : 'agent.history.archive', { title })}
          data-row-action="archive"
          icon={<ArchiveIcon size={13} strokeWidth={1.75} aria-hidden />}
          onClick={onArchive}
        />
        <IconButton
          label={t('agent.history.delete', { title })}
          data-row-action="delete"
          icon={<Trash2 size={13} strokeWidth={1.75} aria-hidden />}
          onClick={onDelete}
        />
      </span>
    </li>
  );
}
