/*
 * Offers the actions on a whole conversation in a menu behind one button: begin anew, copy,
 * compact, change the agent or end the connection, with usage and diagnostics as disabled items
 * that merely inform. What is shown and enabled is derived on each render from the phase and
 * snapshot of the conversation and from a subscribed list of agents. A choice first closes the
 * menu and tells the parent, then runs its action.
 */
import { Activity, Check, Copy, Ellipsis, FoldVertical, Gauge, Power, SquarePen } from 'lucide-react';
import { useRef, useState, useSyncExternalStore, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { AgentUsage } from '#shared/agents/contract/display.ts';
import type { WorkbenchItemContribution } from '#ui/auxiliary-workbench/workbench-item.ts';
import { IconButton } from '#ui/kit/controls/button.tsx';
import { AnchoredMenu } from '#ui/kit/overlays/anchored-menu.tsx';
import { DesktopMenuItem, DesktopMenuSection, DesktopMenuSeparator } from '#ui/kit/overlays/desktop-menu.tsx';
import { AgentBrandMark } from '../agent-brand-mark.tsx';
import { problemText } from '../failure-text.ts';
import type { AgentConversation, ConversationState } from '../conversation/agent-conversation.ts';

interface ConversationMenuProps {
  readonly conversation: AgentConversation;
  readonly state: ConversationState;
  readonly agentName: string;
  /** Whom else one can talk to. */
  readonly agents: WorkbenchItemContribution['recipes'];
  readonly onOpenCopy: (runtimeId: string, sessionId: string) => void;
  /**
   * Called after a choice has been made, but not when the menu is merely dismissed.
   */
  readonly onClose: () => void;
}

/** What can be done with the whole conversation. */
export function ConversationMenu(props: ConversationMenuProps): ReactNode {
  const { t } = useLocalization();
  const button = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  const label = t('agent.header.sessionActions');
  return (
    <>
      <IconButton
        ref={button}
        label={label}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        icon={<Ellipsis size={14} strokeWidth={1.75} aria-hidden />}
        onClick={() => setOpen(!isOpen)}
      />
      <AnchoredMenu open={isOpen} anchorRef={button} ariaLabel={label} onDismiss={() => setOpen(false)}>
        <Actions
          {...props}
          onChosen={() => {
            setOpen(false);
            props.onClose();
          }}
        />
      </AnchoredMenu>
    </>
  );
}

const ICON = { size: 15, strokeWidth: 1.75 } as const;

function Actions({
  conversation,
  state: { phase, runtimeId, snapshot },
  agentName,
  agents,
  onOpenCopy,
  onChosen,
}: ConversationMenuProps & { readonly onChosen: () => void }): ReactNode {
  const { t } = useLocalization();
  // The list can change while the menu is drawn. `getSnapshot` has to return the same array until
  // it does, or React would keep rendering. With fewer than two agents there is nothing to choose,
  // and the section is left out.
  const known = useSyncExternalStore(agents.subscribe, agents.getSnapshot);
  // Without a snapshot all three are undefined, which hides copying, compaction and usage.
  const { display, capabilities, runtime } = snapshot ?? {};
  const hasWords = Boolean(display?.turn);
  // An open phase without a snapshot counts as working as well, since undefined is not null.
  const isWorking = phase === 'starting' || (phase === 'open' && display?.runningTurnId !== null);
  // Copying and compacting need an open, idle conversation with at least one turn. In a phase that
  // is neither starting nor open this is false, yet a new session can still be begun.
  const isReady = phase === 'open' && !isWorking && hasWords;
  // Wraps an action into a click handler that closes the menu before the action starts, so slow
  // work does not hold it open. Actions are called as bare functions, so methods such as `compact`
  // and `end` must work without their object.
  const choose = (action: () => unknown) => () => {
    onChosen();
    void action();
  };
  // Takes the latest error or warning, not the first. With a runtime named Aster at version 2 and
  // no trouble, the diagnostics read "Aster 2"; a problem is added after a dot.
  const trouble = display?.parts.findLast(({ kind }) => kind === 'error' || kind === 'warning');
  const diagnostics = [
    runtime && [runtime.displayName, runtime.version].filter(Boolean).join(' '),
    trouble && 'label' in trouble && problemText(trouble, t, agentName),
  ].filter(Boolean);
  return (
    <>
      <DesktopMenuItem
        icon={<SquarePen {...ICON} />}
        label={t('agent.header.newSession')}
        disabled={isWorking || (phase === 'open' && !hasWords)}
        onClick={choose(() => conversation.beginAnew())}
      />
      {capabilities?.fork && (
        <DesktopMenuItem
          icon={<Copy {...ICON} />}
          label={t('agent.header.copySession')}
          disabled={!isReady}
          onClick={choose(async () => {
            // Null means that there is no copy to open. Otherwise the copy opens with the same
            // runtime as this conversation.
            const copy = await conversation.copy();
            if (copy !== null) onOpenCopy(runtimeId, copy);
          })}
        />
      )}
      {capabilities?.compaction && (
        <DesktopMenuItem
          icon={<FoldVertical {...ICON} />}
          label={t('agent.header.compactContext')}
          disabled={!isReady}
          onClick={choose(conversation.compact)}
        />
      )}
      {known.length > 1 && (
        <>
          <DesktopMenuSeparator />
          <DesktopMenuSection label={t('agent.runtime.choose')}>
            {known.map(({ id, label, iconKey = null, description, version, detail }) => (
              <DesktopMenuItem
                key={id}
                role="menuitemradio"
                aria-checked={id === runtimeId}
                icon={<AgentBrandMark iconKey={iconKey} label={label} size={15} />}
                label={label}
                title={description}
                detail={[version, detail].filter(Boolean).join(' · ') || undefined}
                trailing={id === runtimeId ? <Check size={14} strokeWidth={1.75} aria-hidden /> : undefined}
                disabled={isWorking}
                onClick={choose(() => id !== runtimeId && conversation.beginAnew(id))}
              />
            ))}
          </DesktopMenuSection>
        </>
      )}
      <DesktopMenuSeparator />
      {display?.usage && <UsageItem usage={display.usage} />}
      <DesktopMenuItem
        icon={<Activity {...ICON} />}
        label={t('agent.header.diagnostics')}
        detail={diagnostics.join(' · ') || t('agent.header.noDiagnostics')}
        disabled
      />
      <DesktopMenuItem
        icon={<Power {...ICON} />}
        label={t('agent.header.closeConnection', { agent: bidiIsolate(agentName) })}
        disabled={phase === 'open' ? isWorking : phase !== 'starting'} // it may wait for a sign-in given up long ago
        onClick={choose(conversation.end)}
      />
    </>
  );
}

/** How full the conversation is, and what it has cost, as far as the agent tells. */
function UsageItem({ usage }: { readonly usage: AgentUsage }): ReactNode {
  const { t, formatNumber } = useLocalization();
  const { tokens, contextWindow, totalTokens, inputTokens, outputTokens, cost } = usage;
  // Shortens large counts to one decimal at most: in English 12,345 becomes 12.3K.
  const format = (count: number) => formatNumber(count, { notation: 'compact', maximumFractionDigits: 1 });
  // A total of 0 is kept, because `??` passes over null and undefined alone.
  const total = totalTokens ?? tokens;
  // The fill level needs both the tokens and a window other than 0: 50,000 of 200,000 is given as
  // 50K and 200K. Without the window the bare total takes its place. Traffic appears when both
  // directions are known, and a cost of 0 is still shown.
  const parts = [
    tokens !== undefined && contextWindow
      ? t('agent.usage.context', { used: format(tokens), size: format(contextWindow) })
      : total !== undefined && t('agent.usage.tokens', { count: format(total) }),
    inputTokens !== undefined &&
      outputTokens !== undefined &&
      t('agent.usage.traffic', { read: format(inputTokens), written: format(outputTokens) }),
    cost !== undefined && formatNumber(cost, { style: 'currency', currency: 'USD' }),
  ];
  // Parts that are unknown are false and drop out; if none is left, the item is not drawn at all.
  const detail = parts.filter(Boolean).join(' · ');
  return (
    detail !== '' && (
      <DesktopMenuItem icon={<Gauge {...ICON} />} label={t('agent.usage')} detail={detail} disabled />
    )
  );
}
