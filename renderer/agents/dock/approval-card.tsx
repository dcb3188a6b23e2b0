/*
 * Shows what an agent asks leave for and hands the user's answer to onDecide. A command is shown
 * as a whole; only when there is none does the card look for file changes among the display's
 * parts and for the actions named in the request. Refusing is offered in any case, while the two
 * ways to allow appear only if availableDecisions has them. Title, command, folders and reason
 * pass through revealControls before they are drawn.
 */
import type { ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { revealControls } from '#localization/reveal-controls.ts';
import type { AgentApprovalDecision } from '#shared/agents/contract/constants.ts';
import type { AgentApproval, AgentDisplay, AgentFileChange } from '#shared/agents/contract/display.ts';
import { usableText } from '#shared/fields.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { FileChanges } from '../transcript/activity-detail.tsx';
import { RequestCard } from './request-card.tsx';

interface ApprovalCardProps {
  readonly approval: AgentApproval;
  readonly display: Pick<AgentDisplay, 'parts' | 'approvals'>;
  readonly agentName: string;
  readonly onDecide: (decision: AgentApprovalDecision) => void;
}

const MAX_ACTIONS = 5;

/** What the agent wants to do, whole, and what the user says to it. */
export function ApprovalCard({ approval, display, agentName, onDecide }: ApprovalCardProps): ReactNode {
  const { t } = useLocalization();
  const { command, cwd, networkApprovalContext: network, grantRoot, reason } = approval;
  const count = display.approvals.length;
  const changes = command === null ? changesOf(approval, display) : [];
  const actions = command === null ? actionsOf(approval) : [];
  // Spread over the three buttons, so that one answer rests them all as soon as the request is
  // marked as answered.
  const answer = (decision: AgentApprovalDecision) => ({
    disabled: approval.isAnswered,
    onClick: () => onDecide(decision),
  });
  const label = t('agent.approval.ariaLabel', { agent: agentName });
  const { kind, title } = approval;
  // A reason that is word for word one of these is left out below, as the card says it already.
  const said = [title, ...changes.map(({ path }) => path), ...actions];
  // With the title "npm test" and the command "npm test --watch" the heading falls back to the one
  // for the kind of request. Without a command, any title that is not empty is used.
  const isNamed = title !== '' && !command?.includes(title); // many agents name the command in it once more
  return (
    <RequestCard
      label={label}
      title={isNamed ? revealControls(title) : kind === 'tool' ? label : t(`agent.approval.title.${kind}`)}
      status={count > 1 ? t('agent.approval.pending', { count }) : t('agent.approval.waiting')}
      refusal={
        <Button tone="quiet" {...answer('decline')}>
          {t('agent.approval.deny')}
        </Button>
      }
      actions={
        <>
          {approval.availableDecisions.includes('acceptForSession') && (
            <Button {...answer('acceptForSession')}>{t('agent.approval.allowSession')}</Button>
          )}
          {approval.availableDecisions.includes('accept') && (
            <Button tone="primary" {...answer('accept')}>
              {t('agent.approval.allowOnce')}
            </Button>
          )}
        </>
      }
    >
      {changes.length > 0 && (
        <div className="agent-activity-detail">
          <div>
            <FileChanges changes={changes} />
          </div>
        </div>
      )}
      {actions.length > 0 && (
        <ul dir="ltr">
          {actions.map((action) => (
            <li key={action}>{revealControls(action)}</li>
          ))}
        </ul>
      )}
      {command !== null && <pre dir="ltr">{revealControls(command)}</pre>}
      {cwd !== null && <p>{t('agent.approval.inPath', { path: revealControls(cwd) })}</p>}
      {network && (
        <p>{t('agent.approval.networkTarget', { target: `${network.protocol}://${network.host}` })}</p>
      )}
      {grantRoot !== null && <p>{t('agent.approval.writeScope', { path: revealControls(grantRoot) })}</p>}
      {reason !== null && !said.includes(reason) && <p dir="auto">{revealControls(reason)}</p>}
      {approval.policyChangeRequested && (
        <p>{t('agent.approval.policyNote', { agent: bidiIsolate(agentName) })}</p>
      )}
    </RequestCard>
  );
}

/** As far as the agent has said. */
function changesOf(
  { itemId }: AgentApproval,
  { parts }: ApprovalCardProps['display'],
): readonly AgentFileChange[] {
  // The search runs from the end, so the latest activity with this item id counts. An item id of
  // null could match a part that has null as well, which is why the next line asks for it again.
  const activity = parts.findLast((part) => 'output' in part && part.itemId === itemId);
  const changes = (itemId !== null && activity && 'changes' in activity && activity.changes) || [];
  // Windows line ends become plain ones first, so that revealControls does not meet a carriage
  // return at the end of each such line.
  const reveal = (text: string) => revealControls(text.replaceAll('\r\n', '\n'));
  return changes.map((change) => ({
    ...change,
    blocks: change.blocks.map(({ removed, added }) => ({
      ...(removed !== undefined && { removed: reveal(removed) }),
      ...(added !== undefined && { added: reveal(added) }),
    })),
    text: reveal(change.text),
  }));
}

function actionsOf({ commandActions }: AgentApproval): readonly string[] {
  // The cut comes before repeated lines are dropped: five actions of which two read the same give
  // four lines. The path goes before the command, and trim takes away the blank that is left when
  // one half is empty.
  const actions = commandActions
    .slice(0, MAX_ACTIONS)
    .map((action) => [action['type'], action['path'] ?? action['command']].map(usableText).join(' ').trim());
  // Each line also serves as the React key of its list item, so none may come twice.
  return [...new Set(actions)].filter((subject) => subject !== '');
}
