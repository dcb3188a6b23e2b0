/*
 * Runs a real conversation on top of an in-process adapter whose answers a test gives by hand.
 * What the conversation asks queues up in `asked` as open promises, and the test settles the
 * oldest with `accept` or `refuse`, while `tell` sends events the other way through the `options`
 * that the conversation handed over. `turnId` is the agent's own view of the turn and can differ
 * from the one on the display. `taken` is the record that tests hold against the display.
 */
import { tmpdir } from 'node:os';
import { onTestFinished } from 'vitest';
import type { AgentPrompt } from '#shared/agents/contract/display.ts';
import { eventsOfTurn, type AgentEvent } from '../agent-events/agent-event.ts';
import type { AgentAdapter, AgentAdapterOptions } from '../runtimes/agent-adapter.ts';
import { AgentDeliveryUnknownError } from '../transports/agent-connection.ts';
import { startConversation } from './conversation.ts';
import { createAgentTurns } from './turns.ts';

/* For tests: an agent that answers, refuses, speaks and dies when it is told to, in any order. */

const MODEL = {
  model: 'm',
  displayName: 'M',
  description: '',
  isDefault: true,
  provider: '',
  variants: [],
  defaultVariant: null,
};

interface Asked extends PromiseWithResolvers<void> {
  readonly kind: 'start' | 'steer' | 'interrupt' | 'approval' | 'compact';
  readonly words: string;
}

/** With `reading` the conversation is an old one, and that happens while it is read. */
export async function converseWithScriptedAgent({ reading }: { reading?: 'dies' | 'fails' } = {}) {
  // Set by `createAdapter` while the conversation starts. `die` and `tell` report through it, so
  // neither works before that.
  let options!: AgentAdapterOptions;
  let turns = 0;
  /** The turn that the agent is at. */
  let turnId: string | null = null;
  let isDead = false;
  let isDisposed = false;
  // How many of the last prompts an accepted interrupt reports as not read. It stays until
  // `overlook` sets another number.
  let unread = 0;
  /** What it has not answered yet. */
  const asked: Asked[] = [];
  /** All that it was told and has not refused. */
  const taken: string[] = [];

  function ask(kind: Asked['kind'], words: string): Promise<void> {
    // A dead agent refuses at once, and the words do not enter `taken`.
    if (isDead) return Promise.reject(new Error('The agent is not connected.'));
    const request = { kind, words, ...Promise.withResolvers<void>() };
    asked.push(request);
    taken.push(words);
    return request.promise;
  }

  async function askInTurn(kind: Asked['kind'], id: string, words: string): Promise<void> {
    // Fails before anything is queued, so words for a finished turn leave no trace in `taken`.
    if (id !== turnId) throw new Error('That turn is over.');
    await ask(kind, words);
  }

  const adapter: AgentAdapter = {
    open: async () => ({
      providerSessionId: 'native',
      models: [MODEL],
      modes: [],
      commands: [],
      capabilities: {
        fork: false,
        compaction: false,
        steer: true,
        steerWithFiles: false,
        maxPictureBytes: 0,
      },
    }),
    async readHistory() {
      if (reading === 'fails') throw new Error('The store is damaged.');
      // With 'dies' the agent reports its exit while the caller still awaits the history, and the
      // read itself then succeeds with nothing.
      die();
      return null;
    },
    async startTurn({ prompt }) {
      if (turnId !== null) throw new Error('A turn is running.');
      turns += 1;
      // Kept in a constant, because `turnId` may be cleared or belong to a later turn by the time
      // the test accepts the start.
      const started = `t${turns}`;
      turnId = started;
      await ask('start', prompt);
      return { turnId: started };
    },
    steerTurn: (steer) => askInTurn('steer', steer.turnId, steer.message),
    async interruptTurn(turn) {
      // An interrupt has no text, so a fresh id stands in `taken`. Two interrupts then do not look
      // like one thing said twice.
      await askInTurn('interrupt', turn.turnId, crypto.randomUUID());
      return unread;
    },
    resolveApproval: (requestId) => ask('approval', requestId),
    resolveQuestion() {},
    compactSession: () => ask('compact', 'compact'),
    namesPath: () => false,
    terminate() {},
    async dispose() {
      isDisposed = true;
    },
  };

  /** Nobody learns what became of the rest. */
  function die(): void {
    isDead = true;
    // `splice(0)` empties the queue before the first rejection, so a later `accept` or `refuse`
    // finds nothing to settle.
    for (const { reject } of asked.splice(0)) reject(new AgentDeliveryUnknownError('any', 'It has ended.'));
    options.onExit({ error: null, diagnostics: '', expected: false });
  }

  function refuse(): void {
    const request = asked.shift();
    if (!request) return;
    // Removes the first entry with the same text, so a test that refuses should use different
    // words for each request.
    taken.splice(taken.indexOf(request.words), 1);
    // A refused start leaves no turn behind, and the next `startTurn` gets past its check.
    if (request.kind === 'start') turnId = null;
    request.reject(new Error('No.'));
  }

  const conversation = await startConversation({
    sessionId: 's',
    runtime: {
      id: 'scripted',
      displayName: 'Scripted',
      historySource: () => 'default',
      createAdapter(given) {
        options = given;
        return adapter;
      },
    },
    appVersion: '1.2.3',
    modelConnections: {} as never,
    program: { executablePath: '/agent', environment: {}, version: '1' },
    workspaceRoot: tmpdir(),
    choices: { model: null },
    ...(reading && { stored: { providerSessionId: 'native' } }),
    onChanged() {},
    onReferencesDone() {},
    onReferencesRefused() {},
    onWarning() {},
  });
  onTestFinished(() => {
    // Rejects what is still open and reports the exit.
    die(); // else it would be waited for
    return conversation.close();
  });
  const { dispatch, compact } = createAgentTurns(conversation);
  const ids = () => ({ sessionId: 's', instanceId: conversation.instanceId, commandId: crypto.randomUUID() });
  const display = conversation.display.get;

  return {
    display,
    prompts: () => display().parts.filter((part): part is AgentPrompt => part.kind === 'user'),
    taken,
    isDead: () => isDead,
    isDisposed: () => isDisposed,
    close: conversation.close,
    // Says nothing of life: a turn that was open when the agent died still counts, so loops must
    // ask `isDead` too.
    isBusy: () => turnId !== null || asked.length > 0,
    agent: {
      accept: () => asked.shift()?.resolve(),
      refuse,
      /** When it is stopped, it has not read as many of the last prompts. */
      overlook: (prompts: number) => void (unread = prompts),
      tell(type: AgentEvent['type'], payload: object = {}) {
        if (turnId === null) return;
        const event = eventsOfTurn(turnId)(type, payload as never);
        // Any turn event but `turn.started` ends the turn. It is cleared before the event goes
        // out, because the conversation may answer the event by starting the next turn.
        if (/^turn\.(?!started)/.test(type)) turnId = null;
        options.onEvent(event);
      },
      die,
    },
    say: (prompt: string) => dispatch({ kind: 'start', ...ids(), prompt }),
    steer: async (message: string) =>
      dispatch({ kind: 'steer', ...ids(), turnId: display().runningTurnId ?? 'over', message }),
    stop: async () => dispatch({ kind: 'interrupt', ...ids(), turnId: display().runningTurnId ?? 'over' }),
    withdraw: async (promptId: string) => dispatch({ kind: 'withdraw', ...ids(), promptId }),
    compact,
    async allow() {
      const [approval] = display().approvals;
      if (!approval) return;
      const { requestId, turnId: of } = approval;
      await dispatch({ kind: 'approval', ...ids(), requestId, turnId: of, decision: 'accept' });
    },
  };
}
