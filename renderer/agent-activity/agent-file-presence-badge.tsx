/*
 * Draws a small status badge for one file: the agent's initial, an eye or a pencil, a count of
 * further agents and, in the editor, the agent's name. It reads the presence store through
 * useSyncExternalStore, so it renders again when the store reports a change for this file. The
 * preference hides the badge but does not end the subscription.
 */
import { Eye, PencilLine } from 'lucide-react';
import { useCallback, useSyncExternalStore, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { usePreference } from '../preferences/preference.ts';
import { agentFileActivityIndicators } from '../preferences/preferences.ts';
import './agent-file-presence-badge.css';
import type { AgentFilePresenceStore } from './agent-file-presence.ts';

interface AgentFilePresenceBadgeProps {
  readonly rootPath: string;
  /** Relative to that of its project. */
  readonly path: string;
  readonly store: AgentFilePresenceStore;
  readonly variant?: 'editor' | 'explorer';
}

/** Says that an agent is reading or writing the file, while it does. */
export function AgentFilePresenceBadge({
  rootPath,
  path,
  store,
  variant = 'editor',
}: AgentFilePresenceBadgeProps): ReactNode {
  const { t } = useLocalization();
  // Kept stable while store and file stay the same, since React subscribes anew whenever it is
  // given another function.
  const subscribe = useCallback(
    (listener: () => void) => store.subscribe(rootPath, path, listener),
    [store, rootPath, path],
  );
  // React compares snapshots by identity, so get must return the same object until something
  // changes; a fresh one on each call would make it render without end.
  const presence = useSyncExternalStore(subscribe, () => store.get(rootPath, path));
  const { enabled } = usePreference(agentFileActivityIndicators);
  // Stands after the hooks, which React needs to be called in the same order on every render.
  if (!presence || !enabled) return null;
  const { agent, kind, isOver, others } = presence;
  const text = t(`editor.presence.${kind}`, { name: bidiIsolate(agent) });
  const Icon = kind === 'reading' ? Eye : PencilLine;
  return (
    <span
      className="desktop-agent-file-presence"
      data-kind={kind}
      data-phase={isOver ? 'settled' : 'active'}
      data-variant={variant}
      // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- style sheets know it as a span
      role="status"
      aria-label={text}
      title={text}
    >
      <span className="desktop-agent-file-presence-actor" aria-hidden>
        {agent.slice(0, 1)}
      </span>
      <Icon size={variant === 'editor' ? 12 : 11} strokeWidth={1.9} aria-hidden />
      {variant === 'editor' && (
        <span className="desktop-agent-file-presence-label" dir="auto">
          {agent}
        </span>
      )}
      {others > 0 && (
        <span className="desktop-agent-file-presence-count" aria-hidden>
          {`+${others}`}
        </span>
      )}
    </span>
  );
}
