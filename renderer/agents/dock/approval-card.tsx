import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { AgentApprovalDecision } from '#shared/agents/contract/constants.ts';
import type { AgentApproval } from '#shared/agents/contract/display.ts';
import { Button } from '#ui/kit/controls/button.tsx';

interface ApprovalCardProps {
  readonly approval: AgentApproval;
  readonly onDecide: (decision: AgentApprovalDecision) => void;
}

/** What the agent wants to do, whole, and what the user says to it. */
export function ApprovalCard({ approval, onDecide }: ApprovalCardProps): ReactNode {
  const { t } = useLocalization();
  const { title, command, cwd, networkApprovalContext: network, grantRoot, reason } = approval;
  const isAnswered = approval.replyStatus === 'dispatching' || approval.replyStatus === 'accepted';
  const decide = (decision: AgentApprovalDecision) => ({
    disabled: isAnswered || !approval.availableDecisions.includes(decision),
    onClick: () => onDecide(decision),
  });
  return (
    <section className="agent-request-card" role="alertdialog" aria-label={title}>
      <h3>{title}</h3>
      {command !== null && <pre dir="ltr">{command}</pre>}
      {cwd !== null && <p>{t('agent.approval.inPath', { path: cwd })}</p>}
      {network && (
        <p>{t('agent.approval.networkTarget', { target: `${network.protocol}://${network.host}` })}</p>
      )}
      {grantRoot !== null && <p>{t('agent.approval.writeScope', { path: grantRoot })}</p>}
      {reason !== null && <p dir="auto">{reason}</p>}
      <footer>
        <Button {...decide('decline')}>{t('agent.approval.deny')}</Button>
        <span />
        {approval.availableDecisions.includes('acceptForSession') && (
          <Button {...decide('acceptForSession')}>{t('agent.approval.allowSession')}</Button>
        )}
        <Button tone="primary" {...decide('accept')}>
          {t('agent.approval.allowOnce')}
        </Button>
      </footer>
    </section>
  );
}
