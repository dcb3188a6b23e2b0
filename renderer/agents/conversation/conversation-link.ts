import type { MembersOf } from '#shared/bridge-member.ts';
import type { agentBridge } from '#shared/agents/agent-bridge.ts';
import type {
  AgentDisplayAnswers,
  AgentDisplayCalls,
  AgentFrameNotice,
} from '#shared/agents/agent-display-port.ts';
import { applyAgentDisplayPatch } from '#shared/agents/contract/display-patch.ts';
import type { AgentSessionFrame, AgentSessionSnapshot } from '#shared/agents/contract/session-snapshot.ts';
import { fieldsOf } from '#shared/fields.ts';
import { createHostRpc } from '#shared/item-hosts/host-rpc.ts';
import type { ProjectSessionContext } from '#shared/projects/project-session-contract.ts';
import { waitForSessionPort } from '../../item-hosts/session-ports.ts';

/*
 * A page's copy of a conversation. It begins with a snapshot; every frame continues it exactly where the one before it
 * ended. Over a port nothing is lost, so a frame that does not fit means that this page was too slow, and it starts over.
 */

interface ConversationLinkOptions {
  readonly desktop: Pick<MembersOf<typeof agentBridge>, 'connectAgentSession'>;
  readonly project: ProjectSessionContext;
  readonly session: { readonly sessionId: string; readonly instanceId: string };
  readonly onSnapshot: (snapshot: AgentSessionSnapshot) => void;
  /** The process of the conversation is gone. */
  readonly onLost: () => void;
}

/** As often as a screen is drawn. */
const DRAWING_MS = 16;

export interface ConversationLink {
  readonly close: () => void;
}

export async function linkConversation(options: ConversationLinkOptions): Promise<ConversationLink> {
  const { desktop, project, session, onSnapshot, onLost } = options;
  const connected = await desktop.connectAgentSession({ ...session, projectContext: project });
  const port = await waitForSessionPort(connected);
  const { connection } = connected;
  const rpc = createHostRpc({ generation: connection, send: (message) => port.postMessage(message) });
  let subscriptionId = '';
  let snapshot: AgentSessionSnapshot | null = null;
  /** Set while frames are gathered: nobody reads faster than the screen is drawn. */
  let showing: ReturnType<typeof setTimeout> | undefined;
  /** What is on the screen is acknowledged with one call at a time, always for the newest. */
  let acknowledging = false;
  let isClosed = false;

  const call = <Name extends keyof AgentDisplayCalls>(name: Name, ...args: AgentDisplayCalls[Name]) =>
    rpc.call(name, args) as Promise<AgentDisplayAnswers[Name]>;

  async function attach(): Promise<void> {
    if (subscriptionId) await call('detach', { subscriptionId });
    const receipt = await call('attach');
    ({ subscriptionId, snapshot } = receipt);
    onSnapshot(snapshot);
    await acknowledge();
  }

  const shown = () => (isClosed ? undefined : snapshot?.revision);

  async function acknowledge(): Promise<void> {
    if (acknowledging) return;
    acknowledging = true;
    let done = -1;
    // There is none while it starts over.
    for (let revision = shown(); revision !== undefined && revision !== done; revision = shown()) {
      await call('acknowledge', { subscriptionId, revision });
      done = revision;
    }
    acknowledging = false;
  }

  function receive(frame: AgentSessionFrame): void {
    if (!snapshot || frame.subscriptionId !== subscriptionId) return;
    if (frame.type !== 'delta' || frame.revision !== snapshot.revision + 1) {
      snapshot = null;
      attach().catch(lose);
      return;
    }
    const { revision, session: metadata } = frame;
    const display = applyAgentDisplayPatch(snapshot.display, frame.displayPatch);
    snapshot = { ...snapshot, revision, display, session: metadata };
    showing ??= setTimeout(show, DRAWING_MS);
  }

  function show(): void {
    clearTimeout(showing);
    showing = undefined;
    if (!snapshot || isClosed) return;
    onSnapshot(snapshot);
    acknowledge().catch(lose);
  }

  function close(): void {
    isClosed = true;
    clearTimeout(showing);
    rpc.close();
    port.close();
  }

  function lose(): void {
    if (isClosed) return;
    if (showing !== undefined) show();
    close();
    onLost();
  }

  port.addEventListener('message', ({ data }: MessageEvent) => {
    if (fieldsOf(data)['type'] === 'agent-frame') receive((data as AgentFrameNotice).frame);
    else rpc.receive(data).catch(lose);
  });
  port.addEventListener('close', lose);
  port.start();
  try {
    await attach();
  } catch (error) {
    close();
    throw error;
  }
  return { close };
}
