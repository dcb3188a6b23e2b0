/*
 * Shows one agent conversation in a workbench tab and keeps the tab's title and status up to date.
 * The conversation object is made once and holds the state; almost everything drawn here is
 * derived from its latest snapshot on each render. It starts only when the tab is awake, enters
 * the shared `conversations` map just before that, and leaves the map when the pane unmounts.
 * Panes on the same root path find each other through that map, to tell whose agent edited which
 * file.
 */
import { useEffect, useEffectEvent, useMemo, useState, useSyncExternalStore, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { AgentPrompt } from '#shared/agents/contract/display.ts';
import { BUILT_IN_AGENT } from '#shared/agents/models/model-lease.ts';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import { hasService } from '#shared/has-service.ts';
import type {
  WorkbenchItemContext,
  WorkbenchItemContribution,
  WorkbenchItemPresentation,
} from '#ui/auxiliary-workbench/workbench-item.ts';
import { getAgentBrand } from '#ui/kit/agent-brands/agent-brand-catalog.ts';
import { PulseGridLoader } from '#ui/kit/controls/loading-indicator.tsx';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import { relativeHostPath } from './host-path.ts';
import { AiResponseChanges, useTurnEdits } from '../../edit-review/ai-response-changes.tsx';
import { Composer } from '../dock/composer.tsx';
import { ConversationMenu } from '../dock/conversation-menu.tsx';
import type { InstalledAgents } from '../installed-agents.ts';
import { useModelChanges } from '../models/use-model-changes.ts';
import { useReferenceDrop } from '../references/use-reference-drop.ts';
import type { AgentSetup } from '../setup/agent-setup.ts';
import { hindranceOf } from '../setup/hindrance.ts';
import { ConversationContext } from '../transcript/conversation-context.ts';
import { Transcript } from '../transcript/transcript.tsx';
import { createAgentConversation, type AgentConversation, type AgentDesktop } from './agent-conversation.ts';
import { ConversationNotices } from './conversation-notices.tsx';
import './conversation-pane.css';
import { listOthersEdits } from './others-edits.ts';
import { useReturnedFocus } from './use-returned-focus.ts';

export interface ConversationPaneProps {
  readonly desktop: DesktopBridge & AgentDesktop;
  readonly installed: InstalledAgents;
  readonly setup: AgentSetup | null;
  /**
   * Its `target` is null for a new conversation; otherwise it names the one to open again.
   */
  readonly context: WorkbenchItemContext;
  readonly presentation: WorkbenchItemPresentation;
  /** So that the tab can be closed. */
  readonly conversations: Map<string, AgentConversation>;
  readonly agents: WorkbenchItemContribution['recipes'];
  /**
   * `fileOpener` below passes a path relative to `rootPath`, never an absolute one inside the
   * project.
   */
  readonly onOpenDocument: (rootPath: string, path: string) => void;
  readonly onOpenModels: () => void;
}

/** The conversation of a tab. */
export function ConversationPane({
  desktop,
  installed,
  setup,
  context,
  presentation,
  conversations,
  agents,
  onOpenDocument,
  onOpenModels,
}: ConversationPaneProps): ReactNode {
  const { t } = useLocalization();
  const { item, project, recipeId, target } = context;
  // The initializer runs for the first render only, so a later change of `desktop`, `project` or
  // `target` does not reach this conversation.
  const [conversation] = useState(() =>
    createAgentConversation({
      desktop,
      project,
      itemId: item.id,
      runtimeId: recipeId ?? '',
      target,
      storage: sessionStorage,
    }),
  );
  const state = useStoreState(conversation);
  const { runtimeId, phase, snapshot, failure } = state;
  // Only a change of the number matters. The composer gets the sum of this and the workbench's own
  // count, so a rise in either one asks for focus.
  const [focusRequest, setFocusRequest] = useState(0);
  const [isDrawn, setDrawn] = useState(false);
  // Set while rendering, so React renders again at once without showing the placeholder in
  // between. It never goes back to false: a transcript seen once stays mounted when its tab is
  // hidden, and one never looked at costs nothing.
  if (snapshot && presentation.isVisible && !isDrawn) setDrawn(true);
  const drop = useReferenceDrop(desktop, conversation, project.projectId, snapshot?.capabilities);

  const focus = useReturnedFocus();

  // An effect event sees the current props without making them dependencies, so a changed prop
  // cannot start the conversation again.
  const begin = useEffectEvent(() => {
    conversations.set(item.id, conversation);
    void conversation.start();
  });
  const leave = useEffectEvent(() => {
    conversations.delete(item.id);
    conversation.dispose();
  });
  // With no dependencies, the cleanup waits for the unmount. It also runs for a tab that never
  // woke, where the delete finds nothing.
  useEffect(() => () => leave(), []);
  // One that has come back with its project waits until somebody looks: each is a program.
  const [isAwake, setAwake] = useState(target === null || conversation.isUnderWay);
  // Goes one way only: hiding the tab again does not put its agent to sleep.
  if (presentation.isVisible && !isAwake) setAwake(true);
  useEffect(() => {
    if (isAwake) begin();
  }, [isAwake]);

  const hasOwnModels = runtimeId === BUILT_IN_AGENT && hasService(desktop, 'model-connections');
  useModelChanges(hasOwnModels ? desktop.modelConnections : null, (models, areOther) => {
    conversation.noteModels(models);
    // The conversation hears of every change, but only other models make it start over. A failed
    // start is tried again; an open conversation begins anew only while its display has no turn,
    // so nothing already said is replaced. Without a snapshot the comparison gives undefined, not
    // null, and nothing happens.
    if (!areOther) return;
    if (phase === 'failed') void conversation.start();
    else if (phase === 'open' && snapshot?.display.turn === null) void conversation.beginAnew();
  });

  const known = useSyncExternalStore(agents.subscribe, agents.getSnapshot);
  const agent = known.find(({ id }) => id === runtimeId);
  const { displayName: ownName, version = '' } = snapshot?.runtime ?? {};
  const brand = getAgentBrand(runtimeId); // of one that is no longer installed
  // From the most to the least specific: the installed agent's label, the name the runtime gives
  // itself, the brand's name, and last the title the tab already has.
  const agentName = agent?.label ?? ownName ?? brand?.displayName ?? context.snapshot.title;
  const { runningTurnId = null, turn = null } = snapshot?.display ?? {};
  const edits = useTurnEdits(desktop, {
    rootPath: project.rootPath,
    turnId: turn?.id ?? null,
    isOver: runningTurnId === null,
    endedAtMs: turn?.endedAtMs,
    listOthersEdits() {
      // Only conversations that have begun are in the map, and the root paths must be equal
      // character by character.
      const others = [...conversations.values()].filter(
        (other) => other !== conversation && other.rootPath === project.rootPath,
      );
      // One without a snapshot yet adds an empty list, which `flatMap` drops.
      const displays = others.flatMap((other) => other.getState().snapshot?.display ?? []);
      return snapshot ? listOthersEdits(snapshot.display, displays) : [];
    },
  });
  const { title: ownTitle = '', isConfirmed = false } = snapshot?.session ?? {};
  // Until the snapshot arrives, a reopened conversation keeps the title its tab had; a new one
  // goes by its agent's name.
  const firstTitle = snapshot || target === null ? agentName : context.snapshot.title;
  const title = ['', `${ownName} session`].includes(ownTitle) ? firstTitle : ownTitle; // it has no title yet
  const iconKey = snapshot?.runtime.id;
  const isAsking = snapshot && snapshot.display.approvals.length + snapshot.display.questions.length > 0;
  const working = isAsking ? 'waiting' : 'running';
  const isUnread = useUnreadAnswer(runningTurnId, presentation.isVisible);
  const atRest = isUnread ? 'unread' : 'idle';
  // The turn counts only while the phase is open. A running turn with one open approval gives
  // 'waiting', without it 'running'; once it ends the result is 'unread' or 'idle'.
  const status = phase === 'open' ? (runningTurnId === null ? atRest : working) : statuses[phase];
  const report = useEffectEvent(() => {
    // A sleeping tab keeps the title and status it came back with. Once awake, `lastingRecipeId`
    // is set for a confirmed session, or before the snapshot for one that had a target.
    if (!isAwake) return;
    context.updateSnapshot({
      ...context.snapshot,
      title,
      iconKey: iconKey ?? context.snapshot.iconKey ?? null,
      status,
      detail: status === 'waiting' ? t('agent.approval.waiting') : null,
      running: runningTurnId !== null && phase === 'open',
      resourceId: snapshot?.session.id ?? target,
      lastingRecipeId: (snapshot ? isConfirmed : target !== null) ? runtimeId : null,
    });
  });
  // oxlint-disable-next-line react/exhaustive-effect-dependencies -- these are what it reports
  useEffect(() => report(), [isAwake, title, iconKey, status, isConfirmed]);

  const hindrance = phase === 'failed' ? hindranceOf(runtimeId, failure?.code) : null;
  useEffect(() => {
    // Nothing is noted while the outcome is open. `hindrance` is null in every phase but 'failed'.
    if (phase !== 'starting') installed.noteStart(runtimeId, { hindrance, version });
  }, [installed, runtimeId, phase, hindrance, version]);

  const canAskAgain = snapshot?.capabilities.forkBeforePrompt === true;
  // Taken out of `context` so that the memo below depends on this function alone, not on the whole
  // object.
  const { openItem } = context;
  // This is a context value: a new object on each render would make every reader in the transcript
  // render again.
  const surroundings = useMemo(
    () => ({
      agentName,
      askAgain: canAskAgain
        ? async (prompt: AgentPrompt) => {
            const copy = await conversation.copyBefore(prompt);
            if (copy) openItem(item.kind, runtimeId, copy.target);
          }
        : null,
      // The focus is asked for only after the prompt is back. The updater form counts from the
      // current number, which may have risen during the wait.
      takeBack: (prompt: AgentPrompt) =>
        void conversation.takeBack(prompt).then(() => setFocusRequest((request) => request + 1)),
      pictureUrl: conversation.references.previewUrl,
      openLink: (address: string) => void desktop.openExternalUrl(address).catch(() => {}),
      fileOpener(path: string) {
        const own = relativeHostPath(project.rootPath, path);
        // Null means there is nothing to open here: in project '/home/a', '/home/a/docs/x.md'
        // opens 'docs/x.md', while '/etc/hosts' and the folder itself give null.
        return own === null ? null : () => onOpenDocument(project.rootPath, own);
      },
    }),
    [desktop, agentName, canAskAgain, conversation, openItem, item.kind, runtimeId, project, onOpenDocument],
  );
  return (
    <div className="agent-conversation" {...focus} onDragOver={drop.onDragOver} onDrop={drop.onDrop}>
      <h2 className="mv-visually-hidden">
        {t('agent.header.state', { title: bidiIsolate(title), state: t(STATES[status]) })}
      </h2>
      {snapshot && isDrawn ? (
        <ConversationContext value={surroundings}>
          <Transcript
            display={snapshot.display}
            sent={state.sent}
            isHidden={!presentation.isVisible}
            agentName={agentName}
            iconKey={snapshot.runtime.id}
            endSlot={
              edits && (
                <AiResponseChanges
                  request={edits}
                  rootPath={project.rootPath}
                  onOpenDocument={onOpenDocument}
                />
              )
            }
          />
        </ConversationContext>
      ) : (
        <div className="agent-conversation-empty" aria-busy={phase === 'starting'}>
          {phase === 'starting' && (
            <p className="agent-run-status" role="status">
              <PulseGridLoader size="xs" ariaHidden />
              {t('agent.transcript.preparing', { agent: agentName })}
            </p>
          )}
        </div>
      )}
      <div className="agent-dock">
        <ConversationNotices
          {...{
            desktop,
            installed,
            setup,
            conversation,
            state,
            agentName,
            hindrance,
            openItem,
            onOpenModels,
          }}
        />
        {drop.failure !== null && (
          <div className="agent-notice" role="alert">
            {drop.failure}
          </div>
        )}
        <Composer
          conversation={conversation}
          state={state}
          agentName={agentName}
          isFocused={presentation.isFocused}
          focusRequest={focusRequest + presentation.focusRequest}
          menu={
            <ConversationMenu
              {...{ conversation, state, agentName, agents }}
              onOpenCopy={(id, copy) => openItem(item.kind, id, copy)}
              onClose={() => setFocusRequest(focusRequest + 1)}
            />
          }
        />
      </div>
    </div>
  );
}

/** The agent has finished while nobody looked. */
function useUnreadAnswer(runningTurnId: string | null, isVisible: boolean): boolean {
  const [awaited, setAwaited] = useState<string | null>(null);
  // While turn 't1' runs, it is remembered. If it ends in a hidden tab, 't1' stays and the answer
  // is unread; the first visible render with no running turn clears it.
  const next = runningTurnId ?? (isVisible ? null : awaited);
  // Setting state while rendering needs this guard, or it would render without end.
  if (next !== awaited) setAwaited(next);
  return runningTurnId === null && next !== null;
}

const STATES = {
  starting: 'agent.status.starting',
  idle: 'agent.status.ready',
  unread: 'agent.turn.status.completed',
  running: 'agent.status.running',
  waiting: 'agent.approval.waiting',
  exited: 'agent.status.ended',
  error: 'agent.status.failed',
} as const;
/**
 * The phase 'open' has no entry, because there the turn decides.
 */
const statuses = { starting: 'starting', ended: 'exited', failed: 'error' } as const;
