/*
 * Links a page to a running conversation through a message port and keeps its latest snapshot.
 * Whole snapshots replace the copy and are shown at once, while changes are patched into it and
 * shown together a little later. After each showing the revision goes back through the port.
 */
import type { MembersOf } from '#shared/bridge-member.ts';
import type { agentBridge } from '#shared/agents/agent-bridge.ts';
import { applyAgentDisplayPatch } from '#shared/agents/contract/display-patch.ts';
import type { AgentSessionNews, AgentSessionSnapshot } from '#shared/agents/contract/session-snapshot.ts';
import type { ProjectSessionContext } from '#shared/projects/project-session-contract.ts';
import { waitForSessionPort } from '../../item-hosts/session-ports.ts';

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

/** Keeps a copy of a conversation like the conversation itself. */
export async function linkConversation(options: ConversationLinkOptions): Promise<ConversationLink> {
  const { desktop, project, session, onSnapshot, onLost } = options;
  const connection = await desktop.connectAgentSession({ ...session, projectContext: project });
  const port = await waitForSessionPort(connection);
  let snapshot: AgentSessionSnapshot | null = null;
  /** Set while changes are gathered: nobody reads faster than the screen is drawn. */
  let showing: ReturnType<typeof setTimeout> | undefined;
  let isClosed = false;

  function receive(news: AgentSessionNews): void {
    if ('snapshot' in news) {
      ({ snapshot } = news);
      show();
    } else if (snapshot) {
      // A change needs a snapshot to build on, so one that comes before the first whole snapshot
      // is dropped.
      const { displayPatch, ...change } = news.change;
      snapshot = { ...snapshot, ...change, display: applyAgentDisplayPatch(snapshot.display, displayPatch) };
      // A running timer is kept, not restarted: changes at 0, 5 and 12 ms are shown once, at about
      // 16 ms, and a steady stream cannot put the drawing off.
      showing ??= setTimeout(show, DRAWING_MS);
    }
  }

  function show(): void {
    clearTimeout(showing);
    showing = undefined;
    if (!snapshot || isClosed) return;
    onSnapshot(snapshot);
    port.postMessage({ shown: snapshot.revision });
  }

  function close(): void {
    isClosed = true;
    clearTimeout(showing);
    port.close();
  }

  port.addEventListener('message', ({ data }: MessageEvent<AgentSessionNews>) => receive(data));
  port.addEventListener('close', () => {
    if (isClosed) return;
    // Closing clears the timer, so the last gathered changes must be shown first.
    if (showing !== undefined) show();
    close();
    onLost();
  });
  // Listeners added with addEventListener do not start a port by themselves.
  port.start();
  return { close };
}
