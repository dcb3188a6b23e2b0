import type { DevToolsSession, Protocol } from './devtools-connection.ts';
import {
  BRIDGE_BINDING,
  BRIDGE_WORLD,
  INPUT_BINDING,
  NEW_WINDOW_BINDING,
  RIGHTS_ENDED_BINDING,
  type PageScripts,
} from './page-scripts.ts';

/** Whoever answers for the content of a page and for everything inside it. */
export interface ContentOwner {
  /** For the page's own documents. */
  readonly scripts: PageScripts;
  /** For frames of other sites inside it. */
  readonly foreignScripts: PageScripts;
  /** The requests of the page's own documents that the browser holds until `judge` has spoken. */
  readonly heldRequests: readonly Protocol.Fetch.RequestPattern[];
  judge(request: Protocol.Fetch.requestPausedPayload): Promise<Verdict>;
  /** Called before the session tells anything; the page's own document can move from one session to another. */
  follow(session: DevToolsSession, content: 'page' | 'foreign frame'): void;
  wantsWindow(address: string): void;
  /** The view that is laid over this page as this frame. */
  findView(frameId: string): ContentOwner | null;
}
export type Verdict = 'continue' | { redirect: string } | { fail: 'Aborted' | 'BlockedByClient' };

/**
 * Puts the runtime's scripts and rules into a page, into its frames of other sites, into theirs in turn, and into
 * the workers of all of them, before any of it runs. Completes when they are in place: the page must not navigate
 * earlier, or some of them are lost without an error.
 */
export async function prepareContent(
  session: DevToolsSession,
  owner: ContentOwner,
  content: 'page' | 'foreign frame',
): Promise<void> {
  const scripts = content === 'page' ? owner.scripts : owner.foreignScripts;
  const heldRequests = content === 'page' ? owner.heldRequests : [{ urlPattern: '*' }];
  owner.follow(session, content);

  session.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name === NEW_WINDOW_BINDING) owner.wantsWindow(payload);
    if (name === RIGHTS_ENDED_BINDING) giveRightToAct(session);
  });
  // Frames without scripts have none of ours either; their links open a window, which the engine closes.
  session.on('Page.windowOpen', ({ url, userGesture }) => {
    if (userGesture) owner.wantsWindow(url);
  });
  session.on('Fetch.requestPaused', (request) => {
    const answer = async () => {
      const verdict = await (owner.findView(request.frameId) ?? owner).judge(request);
      await answerRequest(session, request.requestId, verdict);
    };
    answer().catch(() => {}); // it has ended meanwhile, with its document
  });
  session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    const inner = session.connection.session(sessionId);
    const view = owner.findView(targetInfo.targetId);
    const prepared =
      targetInfo.type !== 'iframe'
        ? prepareWorker(inner, scripts.worker)
        : view
          ? prepareContent(inner, view, 'page')
          : prepareContent(inner, owner, 'foreign frame');
    prepared.catch(() => {}); // it has gone already
    // The browser takes the commands in their order.
    inner.send('Runtime.runIfWaitingForDebugger').catch(() => {});
  });

  await Promise.all([
    session.send('Page.enable'),
    session.send('Runtime.enable'),
    session.send('Fetch.enable', { patterns: [...heldRequests] }),
    ...[BRIDGE_BINDING, NEW_WINDOW_BINDING, INPUT_BINDING, RIGHTS_ENDED_BINDING].map((name) =>
      session.send('Runtime.addBinding', { name, executionContextName: BRIDGE_WORLD }),
    ),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source: scripts.pageWorld }),
    session.send('Page.addScriptToEvaluateOnNewDocument', {
      source: scripts.bridgeWorld,
      worldName: BRIDGE_WORLD,
    }),
    session.send('Target.setAutoAttach', ATTACH_BEFORE_START),
  ]);
}

const ATTACH_BEFORE_START = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true };

/** Workers can start others, which the page's own session does not report. */
async function prepareWorker(session: DevToolsSession, script: string): Promise<void> {
  session.on('Target.attachedToTarget', ({ sessionId }) => {
    const inner = session.connection.session(sessionId);
    prepareWorker(inner, script).catch(() => {}); // it has gone already
    inner.send('Runtime.runIfWaitingForDebugger').catch(() => {});
  });
  await Promise.all([
    session.send('Runtime.evaluate', { expression: script }),
    session.send('Target.setAutoAttach', ATTACH_BEFORE_START),
  ]);
}

/** As if its user had just pressed something in the page; frames of other sites in it get nothing. */
function giveRightToAct(session: DevToolsSession): void {
  session.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => {}); // the page has gone
}

async function answerRequest(session: DevToolsSession, requestId: string, verdict: Verdict): Promise<void> {
  if (verdict === 'continue') {
    await session.send('Fetch.continueRequest', { requestId });
  } else if ('redirect' in verdict) {
    await session.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: 307,
      responseHeaders: [
        { name: 'location', value: verdict.redirect },
        { name: 'cache-control', value: 'no-store' },
      ],
    });
  } else {
    await session.send('Fetch.failRequest', { requestId, errorReason: verdict.fail });
  }
}
