import { Check, Circle, CircleDot } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { AgentPlanStep } from '#shared/agents/contract/display.ts';

const MARKS = { pending: Circle, running: CircleDot, completed: Check } as const;

/** What the agent wants to do, one after another, and how far it is. */
export function PlanSteps({ steps }: { readonly steps: readonly AgentPlanStep[] }): ReactNode {
  const { t } = useLocalization();
  return (
    <ol className="agent-plan-steps" aria-label={t('agent.tool.plan')}>
      {steps.map(({ text, status }, index) => {
        const Mark = MARKS[status];
        return (
          <li
            // oxlint-disable-next-line react/no-array-index-key -- some are the same, and each only changes its state
            key={index}
            dir="auto"
            data-status={status}
            aria-current={status === 'running' ? 'step' : undefined}
          >
            <Mark size={12} strokeWidth={1.75} aria-hidden />
            {text}
            {status === 'completed' && (
              <span className="mv-visually-hidden"> {t('agent.turn.status.completed')}</span>
            )}
          </li>
        );
      })}
    </ol>
  );
}
