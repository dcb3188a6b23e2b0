import { ArrowLeft, CircleAlert, RefreshCw, Search, Trash2 } from 'lucide-react';
import { useEffect, useRef, useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { AgentSessionListItem } from '#shared/agents/contract/requests.ts';
import { BUILT_IN_AGENT } from '#shared/agents/models/model-lease.ts';
import type { ProjectSessionContext } from '#shared/projects/project-session-contract.ts';
import type { WorkbenchCreationRecipe } from '#ui/auxiliary-workbench/workbench-item.ts';
import { Button, IconButton } from '#ui/kit/controls/button.tsx';
import { PulseGridLoader } from '#ui/kit/controls/loading-indicator.tsx';
import { ConfirmDialog } from '#ui/kit/overlays/confirm-dialog.tsx';
import { AgentBrandMark } from '../agent-brand-mark.tsx';
import type { AgentDesktop } from '../conversation/agent-conversation.ts';
import { failureText } from '../failure-text.ts';
import { usePreference } from '../../preferences/preference.ts';
import { agentPreferences } from '../../preferences/preferences.ts';
import './history-browser.css';
import { useHistory } from './use-history.ts';

interface HistoryBrowserProps {
  readonly desktop: AgentDesktop;
  readonly project: ProjectSessionContext;
  readonly openIds: readonly string[];
  readonly agents: readonly WorkbenchCreationRecipe[];
  readonly onOpen: (runtimeId: string, sessionId: string) => void;
  readonly onBack: () => void;
}

/** Conversations that were closed, in this project and an earlier day. */
export function HistoryBrowser({
  desktop,
  project,
  openIds,
  agents,
  onOpen,
  onBack,
}: HistoryBrowserProps): ReactNode {
  const { t } = useLocalization();
  const history = useHistory(
    desktop,
    project,
    agents.map(({ id }) => id).filter((id) => id !== BUILT_IN_AGENT), // all of it is known here
  );
  const { sessions, failures, isLooking, hasMore, look, lookFurther } = history;
  const { chatHistoryDiscoveryEnabled: isAllowed } = usePreference(agentPreferences);
  const searchField = useRef<HTMLInputElement>(null);
  const [search, setSearch] = useState('');
  const [deleted, setDeleted] = useState<AgentSessionListItem | null>(null);

  useEffect(() => searchField.current?.focus(), []);

  const wanted = search.trim().toLowerCase();
  const closed = (sessions ?? []).filter(({ id }) => !openIds.includes(id));
  const shown = closed.filter(({ title }) => title.toLowerCase().includes(wanted));
  const openCount = (sessions?.length ?? 0) - closed.length;
  const isEmpty = sessions !== null && closed.length === 0;
  const permission = !isAllowed && agents.length > 0 && (
    <div className="agent-history-permission" data-alone={isEmpty || undefined}>
      <span>{t('agent.history.permission.question')}</span>
      <Button
        onClick={() => {
          agentPreferences.set({ chatHistoryDiscoveryEnabled: true });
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
          label={t('common.action.refresh')}
          disabled={isLooking}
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
      <ul data-mv-scrollbar="panel" aria-busy={isLooking}>
        {shown.map((session) => (
          <PastConversation
            key={session.id}
            session={session}
            agent={agents.find(({ id }) => id === session.runtimeId)}
            onOpen={() => onOpen(session.runtimeId, session.id)}
            onDelete={() => setDeleted(session)}
          />
        ))}
        {sessions !== null && shown.length === 0 && !isLooking && !permission && (
          <li className="agent-history-empty">{t('agent.history.empty')}</li>
        )}
      </ul>
      <footer>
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
          const agentName = agents.find(({ id }) => id === runtimeId)?.label ?? t('agent.name');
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
        <ConfirmDialog
          destructive
          question={t('agent.history.deleteQuestion', { title: deleted.title })}
          detail={t('agent.history.deleteDetail')}
          confirmLabel={t('common.action.remove')}
          onCancel={() => setDeleted(null)}
          onConfirm={() => {
            setDeleted(null);
            const request = { sessionId: deleted.id, projectContext: project };
            void desktop.deleteAgentSession(request).then(look, look);
          }}
        />
      )}
    </div>
  );
}

interface PastConversationProps {
  readonly session: AgentSessionListItem;
  readonly agent: WorkbenchCreationRecipe | undefined;
  readonly onOpen: () => void;
  readonly onDelete: () => void;
}

function PastConversation({ session, agent, onOpen, onDelete }: PastConversationProps): ReactNode {
  const { t, formatDate } = useLocalization();
  const { title, updatedAt, runtimeId } = session;
  const isDated = Date.parse(updatedAt) > 0; // some agents do not tell
  return (
    <li>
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
      <IconButton
        label={t('agent.history.delete', { title })}
        icon={<Trash2 size={13} strokeWidth={1.75} aria-hidden />}
        onClick={onDelete}
      />
    </li>
  );
}
