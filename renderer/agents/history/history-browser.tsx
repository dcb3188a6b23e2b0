import { ArrowLeft, RefreshCw, Trash2 } from 'lucide-react';
import { useEffect, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { readAgentOperationFailure } from '#shared/agents/contract/operation-failure.ts';
import type {
  AgentSessionListItem,
  AgentSessionsListResponse,
} from '#shared/agents/contract/session-lists.ts';
import type { ProjectSessionContext } from '#shared/projects/project-session-contract.ts';
import { WorkbenchItemGlyph } from '#ui/auxiliary-workbench/tabs/workbench-item-glyph.tsx';
import { IconButton } from '#ui/kit/controls/button.tsx';
import { ConfirmDialog } from '#ui/kit/overlays/confirm-dialog.tsx';
import type { AgentDesktop } from '../conversation/agent-conversation.ts';
import './history-browser.css';

interface HistoryBrowserProps {
  readonly desktop: AgentDesktop;
  readonly project: ProjectSessionContext;
  readonly openIds: readonly string[];
  readonly onOpen: (runtimeId: string, sessionId: string) => void;
  readonly onBack: () => void;
}

/** Conversations that were closed, in this project and an earlier day. */
export function HistoryBrowser({
  desktop,
  project,
  openIds,
  onOpen,
  onBack,
}: HistoryBrowserProps): ReactNode {
  const { t, formatDate } = useLocalization();
  const [sessions, setSessions] = useState<readonly AgentSessionListItem[] | null>(null);
  const [failure, setFailure] = useState<string | null>(null);
  const [search, setSearch] = useState('');
  const [deleted, setDeleted] = useState<AgentSessionListItem | null>(null);

  const [asked, setAsked] = useState(0);
  useEffect(() => {
    let isCurrent = true;
    void desktop.listAgentSessions({ rootPath: project.rootPath, projectContext: project }).then((answer) => {
      if (!isCurrent) return;
      const refused = readAgentOperationFailure(answer);
      setFailure(refused?.message ?? null);
      if (!refused) setSessions((answer as AgentSessionsListResponse).sessions);
    });
    return () => void (isCurrent = false);
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- each time somebody asks
  }, [desktop, project, asked]);
  const load = () => setAsked((count) => count + 1);

  const wanted = search.trim().toLowerCase();
  const closed = (sessions ?? []).filter(({ id }) => !openIds.includes(id));
  const shown = closed.filter(({ title }) => title.toLowerCase().includes(wanted));
  const openCount = (sessions?.length ?? 0) - closed.length;
  return (
    <div className="agent-history">
      <header>
        <IconButton
          label={t('agent.history.back')}
          icon={<ArrowLeft className="mv-directional-icon" size={14} strokeWidth={1.75} aria-hidden />}
          onClick={onBack}
        />
        <input
          type="search"
          dir="auto"
          value={search}
          aria-label={t('agent.history.search')}
          placeholder={t('agent.history.search')}
          onChange={({ target }) => setSearch(target.value)}
        />
        <IconButton
          label={t('common.action.refresh')}
          icon={<RefreshCw size={14} strokeWidth={1.75} aria-hidden />}
          onClick={load}
        />
      </header>
      <ul data-mv-scrollbar="panel" aria-busy={sessions === null && failure === null}>
        {shown.map((session) => (
          <li key={session.id}>
            <button type="button" onClick={() => onOpen(session.provider, session.id)}>
              <WorkbenchItemGlyph
                kind="agent-chat"
                snapshot={{ iconKey: session.provider, status: 'idle', running: false }}
              />
              <span dir="auto">{session.title}</span>
              <time dateTime={session.updatedAt}>
                {formatDate(session.updatedAt, { dateStyle: 'medium', timeStyle: 'short' })}
              </time>
            </button>
            <IconButton
              label={t('agent.history.delete', { title: session.title })}
              icon={<Trash2 size={13} strokeWidth={1.75} aria-hidden />}
              onClick={() => setDeleted(session)}
            />
          </li>
        ))}
        {sessions !== null && shown.length === 0 && (
          <li className="agent-history-empty">{t('agent.history.empty')}</li>
        )}
      </ul>
      {(failure !== null || openCount > 0) && (
        <footer role={failure === null ? undefined : 'alert'} dir="auto">
          {failure ?? t('agent.history.open', { count: openCount })}
        </footer>
      )}
      {deleted && (
        <ConfirmDialog
          destructive
          question={t('agent.history.deleteQuestion', { title: deleted.title })}
          detail={t('agent.history.deleteDetail')}
          confirmLabel={t('common.action.remove')}
          onCancel={() => setDeleted(null)}
          onConfirm={() => {
            setDeleted(null);
            const request = { rootPath: project.rootPath, sessionId: deleted.id, projectContext: project };
            void desktop.deleteAgentSession(request).then(load);
          }}
        />
      )}
    </div>
  );
}
