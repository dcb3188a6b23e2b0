import { ArrowLeft, RefreshCw, Trash2 } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { AgentSessionListItem } from '#shared/agents/contract/session-lists.ts';
import type { ProjectSessionContext } from '#shared/projects/project-session-contract.ts';
import { WorkbenchItemGlyph } from '#ui/auxiliary-workbench/tabs/workbench-item-glyph.tsx';
import { Button, IconButton } from '#ui/kit/controls/button.tsx';
import { ConfirmDialog } from '#ui/kit/overlays/confirm-dialog.tsx';
import type { AgentDesktop } from '../conversation/agent-conversation.ts';
import { usePreference } from '../../preferences/preference.ts';
import { agentPreferences } from '../../preferences/preferences.ts';
import './history-browser.css';
import { useHistory } from './use-history.ts';

interface HistoryBrowserProps {
  readonly desktop: AgentDesktop;
  readonly project: ProjectSessionContext;
  readonly openIds: readonly string[];
  /** The agents whose own histories can be looked into. */
  readonly runtimeIds: readonly string[];
  readonly onOpen: (runtimeId: string, sessionId: string) => void;
  readonly onBack: () => void;
}

/** Conversations that were closed, in this project and an earlier day. */
export function HistoryBrowser({
  desktop,
  project,
  openIds,
  runtimeIds,
  onOpen,
  onBack,
}: HistoryBrowserProps): ReactNode {
  const { t, formatDate } = useLocalization();
  const { sessions, failures, isLooking, look } = useHistory(desktop, project, runtimeIds);
  const { chatHistoryDiscoveryEnabled: isAllowed } = usePreference(agentPreferences);
  const [search, setSearch] = useState('');
  const [deleted, setDeleted] = useState<AgentSessionListItem | null>(null);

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
          onClick={look}
        />
      </header>
      <ul data-mv-scrollbar="panel" aria-busy={isLooking}>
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
      <footer>
        {openCount > 0 && <p>{t('agent.history.open', { count: openCount })}</p>}
        {failures.map((failure) => (
          <p key={failure} role="alert" dir="auto">
            {failure}
          </p>
        ))}
        {!isAllowed && runtimeIds.length > 0 && (
          <p>
            <span>{t('agent.history.permission.question')}</span>
            <Button onClick={() => agentPreferences.set({ chatHistoryDiscoveryEnabled: true })}>
              {t('agent.history.permission.allow')}
            </Button>
          </p>
        )}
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
            const request = { rootPath: project.rootPath, sessionId: deleted.id, projectContext: project };
            void desktop.deleteAgentSession(request).then(look);
          }}
        />
      )}
    </div>
  );
}
