/*
 * Fills a conversation that has no content yet with the mark of its agent and a prompt; clicking
 * the mark spins it.
 */
import { useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { AgentBrandMark } from '../agent-brand-mark.tsx';

interface AgentEmptyStateProps {
  readonly runtimeIconKey: string | null;
  readonly runtimeLabel: string;
}

/** Stands where the first words will. */
export function AgentEmptyState({ runtimeIconKey, runtimeLabel }: AgentEmptyStateProps): ReactNode {
  const { t } = useLocalization();
  // Counts clicks and is never reset, so the angle only grows: two clicks give "2turn". Wrapping
  // back to zero would make the angle fall instead of going one turn further.
  const [turns, setTurns] = useState(0);
  return (
    <div className="agent-empty-state">
      <button
        type="button"
        aria-label={t('agent.empty.spinLogo', { agent: bidiIsolate(runtimeLabel) })}
        style={{ rotate: `${turns}turn` }}
        onClick={() => setTurns(turns + 1)}
      >
        <AgentBrandMark iconKey={runtimeIconKey} label={runtimeLabel} size={36} />
      </button>
      <p>{t('agent.empty.prompt')}</p>
    </div>
  );
}
