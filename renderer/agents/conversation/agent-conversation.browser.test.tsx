/*
 * Runs whole conversations in a browser against a fake desktop that `converse` builds. Creating
 * and resuming a session both begin a new numbered life there, so what was heard shows which
 * process a prompt has reached. Snapshots come through a real message port, and the end of a
 * process is told by hand. The tests share the storage of the page: the item id, the session id
 * and the project with its generation decide whose words come back, which is why many tests open a
 * second conversation to stand for a reload or a new start.
 */
import { expect, onTestFinished, test } from 'vitest';
import { BUILT_IN_AGENT } from '#shared/agents/models/model-lease.ts';
import { EMPTY_AGENT_DISPLAY } from '#shared/agents/contract/display.ts';
import { SESSION_PORT_MESSAGE } from '#shared/item-hosts/session-connection.ts';
import type { SessionRuntimeFailure } from '#shared/item-hosts/item-execution-bridge.ts';
import { createAgentConversation, type AgentConversation, type AgentDesktop } from './agent-conversation.ts';

/** A conversation, and the news that one of its lives has ended. */
function converse(
  target: string | null = null,
  answer?: (commandId: string) => Promise<void>,
  others: object = {},
  project: object = { rootPath: '/garden', generation: 'first' },
  itemId: string = crypto.randomUUID(),
) {
  // Counted over creating and resuming alike. The session id stays `s`, so the lives differ by
  // their instance id alone.
  let lives = 0;
  const begin = async () => ({
    revision: 1,
    session: { id: 's', instanceId: `life ${(lives += 1)}`, isConfirmed: true },
    display: EMPTY_AGENT_DISPLAY,
    capabilities: {},
  });
  // Assigned while `createAgentConversation` runs, as it subscribes to failures at once; `end`
  // cannot be called before that.
  let tellFailure!: (failure: SessionRuntimeFailure) => void;
  const heard: unknown[] = [];
  const hosts: MessagePort[] = [];
  const conversation = createAgentConversation({
    desktop: {
      onSessionRuntimeFailure(listener) {
        tellFailure = listener;
        return () => {};
      },
      createAgentSession: begin as never,
      resumeAgentSession: begin as never,
      async connectAgentSession() {
        const binding = { connection: crypto.randomUUID(), hostGeneration: 'host' };
        // The test keeps one end as the host. The other goes to the window with the same binding
        // that is returned, by which the two can be matched.
        const { port1, port2 } = new MessageChannel();
        hosts.push(port1);
        window.postMessage({ type: SESSION_PORT_MESSAGE, binding }, '*', [port2]);
        return binding;
      },
      async dispatchAgentCommand(request) {
        // Noted before the answer is awaited, so a prompt that is refused afterwards counts as
        // heard, too. A request without a prompt is noted with false.
        heard.push([request.instanceId, 'prompt' in request && request.prompt]);
        await answer?.(request.commandId);
      },
      ...others,
    } as Partial<AgentDesktop> as AgentDesktop,
    project: project as never,
    itemId,
    runtimeId: 'aster',
    target,
    storage: sessionStorage,
  });
  onTestFinished(conversation.dispose);
  return {
    conversation,
    heard,
    // The port of the latest connection; a conversation that was resumed has more than one.
    host: () => hosts.at(-1)!,
    phase: () => conversation.getState().phase,
    end: (life: number) =>
      tellFailure({ kind: 'agent', id: 's', instanceId: `life ${life}`, code: 'HOST_EXITED', message: '' }),
  };
}

test('late news of the end of a process does not end the one that has taken its place', async () => {
  const { conversation, phase, end } = converse();
  await conversation.start();
  end(1);
  expect(phase()).toBe('ended');

  const resumed = conversation.start();
  // `lose` acts on an open conversation only, and this one is starting.
  end(1);
  expect(phase()).toBe('starting');
  await resumed;
  // Now the phase would let the news through. It is held back because `life 1` is no longer the
  // instance of this conversation.
  end(1);
  expect(phase()).toBe('open');
  end(2);
  expect(phase()).toBe('ended');
});

test('what is sent to an agent that has ended brings it back, and reaches it', async () => {
  const { conversation, heard, end } = converse();
  await conversation.start();
  end(1);
  conversation.setDraft('Are you there?');
  // In an ended conversation the draft becomes `waiting`, and `send` itself starts the agent,
  // which gets it once it is open.
  await conversation.send();
  // Polled, because `start` does not wait for the delivery that it sets off at its end.
  await expect.poll(() => heard).toEqual([['life 2', 'Are you there?']]);
  expect(conversation.getState()).toMatchObject({ phase: 'open', waiting: null, draft: { text: '' } });
});

test('what is written while an agent begins reaches it in its order', async () => {
  const { conversation, heard, phase } = converse();
  const begun = conversation.start();
  const say = (text: string) => {
    conversation.setDraft(text);
    void conversation.send();
  };
  say('One');
  // The phase turns to open a little before the waiting prompt is delivered. What is sent in this
  // gap must join it and not overtake it.
  const stop = conversation.subscribe(() => {
    if (phase() !== 'open') return;
    // Before `say`, which changes the state and would call this listener again.
    stop();
    say('Two');
  });
  await begun;
  await expect.poll(() => heard).toEqual([['life 1', 'One\n\nTwo']]);
});

test('what is sent while its conversation begins is heard, whoever has gone on to another project by then', async () => {
  const { conversation, heard } = converse();
  const begun = conversation.start();
  conversation.setDraft('One');
  void conversation.send();
  // Letting go of the conversation does not stop `start`, which still delivers what waits.
  conversation.dispose();
  await begun;
  await expect.poll(() => heard).toEqual([['life 1', 'One']]);
  expect(conversation.getState()).toMatchObject({ waiting: null, draft: { text: '' } });
});

test('who clears a conversation as in a terminal goes on in a new one', async () => {
  const { conversation, heard } = converse(null, undefined, { closeAgentSession: async () => {} });
  await conversation.start();
  for (const text of ['/clear', '/new', '/reset is slow']) {
    conversation.setDraft(text);
    await conversation.send();
  }
  // `/clear` ends life 1 and `/new` life 2, and neither is told to an agent. The third text is an
  // ordinary prompt for life 3.
  expect(heard).toEqual([['life 3', '/reset is slow']]);

  // `/clear ` has seven characters. Once they are cut off, the mention moves from 13–19 to 6–12.
  const mention = { referenceId: 'beans', start: 13, end: 19 };
  conversation.setDraft('/clear Next, @beans', [mention]);
  await conversation.send();
  expect(conversation.getState()).toMatchObject({
    snapshot: { session: { instanceId: 'life 4' } },
    draft: { text: 'Next, @beans', mentions: [{ start: 6, end: 12 }] },
  });
});

test('an agent at work is not told to clear its conversation, now or later', async () => {
  const { conversation, heard } = converse(null, undefined, {
    createAgentSession: async () => ({
      revision: 1,
      session: { id: 's', instanceId: 'life 1', isConfirmed: true },
      display: { ...EMPTY_AGENT_DISPLAY, runningTurnId: 'turn' },
      capabilities: {},
    }),
  });
  await conversation.start();
  conversation.setDraft('/clear');
  // `canSend` refuses while a turn runs, so the text neither waits nor is sent, and stays in the
  // draft.
  await conversation.send();
  expect(heard).toEqual([]);
  expect(conversation.getState().draft.text).toBe('/clear');
});

test('what is sent while the former conversation still ends is meant for the new one', async () => {
  const { promise: closing, resolve: end } = Promise.withResolvers<void>();
  const { conversation, heard } = converse(null, undefined, { closeAgentSession: () => closing });
  await conversation.start();
  const begun = conversation.beginAnew();
  // `beginAnew` has already set the phase to starting, though the old session is not closed yet.
  // So this goes to `waiting` and not to life 1.
  conversation.setDraft('Hello');
  void conversation.send();
  end();
  await begun;
  await expect.poll(() => heard).toEqual([['life 2', 'Hello']]);
});

test('an agent that goes on starting can be ended, and what was sent meanwhile is there again', async () => {
  // Never fulfilled: the agent would go on starting for good if ending it did not make this fail.
  const { promise: creation, reject } = Promise.withResolvers<never>();
  const { conversation, phase } = converse(null, undefined, {
    createAgentSession: () => creation,
    async terminateItemExecution(request: object) {
      reject(new Error('It has ended.'));
      return { ...request, desiredLifecycle: 'terminated', cleanup: 'confirmed' };
    },
  });
  const begun = conversation.start();
  conversation.setDraft('Hello');
  void conversation.send();
  // The creation fails through this, and `start` puts what was waiting back into the draft. The
  // phase is failed, not ended, as the conversation was never open.
  await conversation.end();
  await begun;
  expect([phase(), conversation.getState().draft.text]).toEqual(['failed', 'Hello']);
});

test('what was written in a new conversation comes back when its project or its tab was closed, and not before', async () => {
  const createAgentSession = async () => ({
    revision: 1,
    session: { id: crypto.randomUUID(), instanceId: 'i', isConfirmed: false },
    display: EMPTY_AGENT_DISPLAY,
    capabilities: {},
  });
  // Each call has an item id of its own, like a new tab. The generation stands for one opening of
  // the project.
  const open = async (generation: string) => {
    const project = { rootPath: '/orchard', generation };
    const desktop = { createAgentSession, closeAgentSession: async () => {} };
    const { conversation } = converse(null, undefined, desktop, project);
    await conversation.start();
    return conversation;
  };
  (await open('first')).setDraft('Half a thought');
  // The record of the first tab still bears this generation, so its words belong to a tab that is
  // open and are not taken.
  expect((await open('first')).getState().draft.text).toBe('');
  // With another generation that record counts as left behind, and its words are free.
  const second = await open('second');
  expect(second.getState().draft.text).toBe('Half a thought');
  // Closing removes the record of the tab, so the draft can be taken within the same generation.
  await second.close();
  expect((await open('second')).getState().draft.text).toBe('Half a thought');
});

test('a tab that is closed while a new conversation begins in it starts no agent, and its words are for the next one', async () => {
  const { promise: closing, resolve: end } = Promise.withResolvers<void>();
  const project = { rootPath: '/meadow', generation: 'first' };
  const { conversation, host } = converse(null, undefined, { closeAgentSession: () => closing }, project);
  await conversation.start();
  const first = host();
  const begun = conversation.beginAnew();
  conversation.setDraft('Half a thought');
  // Called while `beginAnew` still waits for the old session to close. `start` then finds that the
  // tab is closing, and returns.
  const closed = conversation.close();
  end();
  await Promise.all([begun, closed]);
  // No second port was made, so no other session was connected.
  expect(host()).toBe(first);

  const { conversation: next } = converse(null, undefined, {}, project);
  await next.start();
  expect(next.getState().draft.text).toBe('Half a thought');
});

test('prompts on their way to an agent are kept until it has them', async () => {
  const { conversation, end } = converse();
  await conversation.start();
  for (const text of ['One', 'Two']) {
    conversation.setDraft(text);
    void conversation.send();
  }
  // The first two were dispatched, but no snapshot has shown them yet; the third is still a draft.
  // They come back joined in this order.
  conversation.setDraft('Three');

  // The application has ended before the conversation showed them.
  const { conversation: next } = converse('s');
  await next.start();
  expect(next.getState().draft.text).toBe('One\n\nTwo\n\nThree');

  // The same words return in the conversation that sent them: first the unseen prompts, then the
  // draft.
  end(1);
  expect(conversation.getState().draft.text).toBe('One\n\nTwo\n\nThree');
});

test('a half-written answer outlives the agent that has asked, and the page; one that was heard is over', async () => {
  const [heard, open] = ['a', 'b'].map((requestId) => ({
    requestId,
    turnId: 't',
    isAnswered: false,
    questions: [],
  }));
  const createAgentSession = async () => ({
    revision: 1,
    session: { id: 's', instanceId: 'life 1', isConfirmed: true },
    display: { ...EMPTY_AGENT_DISPLAY, questions: [heard, open] },
    capabilities: {},
  });
  const itemId = crypto.randomUUID();
  const { conversation, end } = converse(null, undefined, { createAgentSession }, undefined, itemId);
  await conversation.start();
  conversation.noteAnswer(heard!, 'Peas');
  // The fake host never shows the question as answered. Its note is over because the answer was
  // delivered.
  await conversation.answerQuestion(heard!, [['Peas']]);
  conversation.noteAnswer(open!, 'Beans, since');
  // As long as its question is open, a half-written answer is kept apart from the draft.
  expect(conversation.getState().draft.text).toBe('');
  // The same item id makes this the reloaded page. It reads the stored draft, which includes the
  // unfinished answer, before it has started.
  const { conversation: next } = converse(null, undefined, {}, undefined, itemId);
  expect(next.getState().draft.text).toBe('Beans, since');

  end(1);
  expect(conversation.getState().draft.text).toBe('Beans, since');
});

test('what was written before is in sight while an agent begins, and is kept with what is added', async () => {
  const snapshot = {
    revision: 1,
    session: { id: 'orchard', instanceId: 'i', isConfirmed: true },
    display: EMPTY_AGENT_DISPLAY,
    capabilities: {},
  };
  const open = (resumeAgentSession: () => Promise<object>, itemId?: string) => {
    const { conversation } = converse(
      'orchard',
      undefined,
      { resumeAgentSession, terminateItemExecution },
      undefined,
      itemId,
    );
    return { conversation, started: conversation.start() };
  };
  const terminateItemExecution = async (request: object) => ({
    ...request,
    desiredLifecycle: 'terminated',
    cleanup: 'confirmed',
  });
  const answers = async () => snapshot;
  // Never settles, so the conversation stays in its starting phase.
  const isSilent = () => new Promise<never>(() => {});
  const first = open(answers);
  await first.started;
  first.conversation.setDraft('One');
  const { conversation } = open(isSilent);
  // Checked without waiting: `start` gives the earlier words back before its first await.
  expect(conversation.getState().draft.text).toBe('One');
  conversation.setDraft('One, two'); // and the application ends
  const item = crypto.randomUUID();
  // Here the item id is what is kept: the next conversation finds the record of this page, and not
  // just the words of the session.
  open(isSilent, item); // and only its page does
  const last = open(answers, item);
  await last.started;
  // The text stands there once, though it was given back to several conversations on its way.
  expect(last.conversation.getState().draft.text).toBe('One, two');
});

test('a model of another connection begins a new conversation; when that fails, the old one goes on', async () => {
  const modelOf = (model: string) => ({ model, connectionId: `of ${model}` }) as never;
  // The completed turn matters: without one, choosing a model of another connection would replace
  // the session and not try a new conversation beside the old. The built-in runtime is the one
  // whose snapshot takes in the models noted later.
  const opened = (id: string, selectedModel: string) => ({
    revision: 1,
    runtime: { id: BUILT_IN_AGENT },
    session: { id, instanceId: id, isConfirmed: true, selectedModel },
    display: { ...EMPTY_AGENT_DISPLAY, turn: { id: 't', outcome: 'completed' } },
    capabilities: {},
    models: [modelOf(selectedModel)],
  });
  let isReachable = false;
  const { conversation } = converse('old', undefined, {
    resumeAgentSession: async ({ sessionId }: { sessionId: string }) => opened(sessionId, 'a'),
    closeAgentSession: async () => {},
    terminateItemExecution: async (request: object) => ({
      ...request,
      desiredLifecycle: 'terminated',
      cleanup: 'confirmed',
    }),
    async createAgentSession({ model }: { model: string }) {
      if (!isReachable) throw new Error('The server is off.');
      return opened('new', model);
    },
  });
  await conversation.start();
  // The snapshot has just `a`. Its own connection keeps that, and `new` and `b` are added from
  // this list.
  conversation.noteModels(['a', 'new', 'b'].map(modelOf)); // connected since
  conversation.setDraft('Half a thought');
  const current = () => {
    const { phase, snapshot, draft } = conversation.getState();
    return [phase, snapshot?.session.id, conversation.choices().model ?? 'a', draft.text];
  };
  conversation.choose({ model: 'b' });
  // The old conversation is resumed after the failure, which clears the message; it is set again
  // so that the user still sees it.
  await expect.poll(() => conversation.getState().failure?.message).toBe('The server is off.');
  // No model had been chosen before, so the choice is undefined again and falls back to `a` here.
  await expect.poll(current).toEqual(['open', 'old', 'a', 'Half a thought']);
  isReachable = true;
  conversation.choose({ model: 'b' });
  await expect.poll(current).toEqual(['open', 'new', 'b', 'Half a thought']);
});

test.each([
  ['after its failure', 'dispatching'],
  ['before its failure', 'dispatching'],
  ['before its failure', 'queued'],
])('a prompt whose agent dies comes back once when it is shown %s as %s', async (order, deliveryStatus) => {
  const { promise: answer, reject } = Promise.withResolvers<void>();
  let id = '';
  const { conversation, host, end } = converse(null, (commandId) => {
    id = commandId;
    return answer;
  });
  const draft = () => conversation.getState().draft.text;
  // May be called twice: the second rejection does nothing, and `sending` can be awaited again. It
  // is declared further down, so this must not run before.
  const fail = async () => {
    reject(new Error('The agent has ended.'));
    await sending;
  };
  const show = async () => {
    // The id of the command doubles as the submission id, by which the conversation knows the
    // prompt as the one it has sent.
    const prompt = { id, kind: 'user', text: 'A thought', submissionId: id, deliveryStatus };
    const display = { ...EMPTY_AGENT_DISPLAY, parts: [{ ...prompt, turnId: null, itemId: null }] };
    const session = { id: 's', instanceId: 'life 1', isConfirmed: true };
    host().postMessage({ snapshot: { revision: 2, session, display, capabilities: {} } });
    await expect.poll(() => conversation.getState().snapshot?.display.parts).toHaveLength(1);
  };
  await conversation.start();
  conversation.setDraft('A thought');
  const sending = conversation.send();
  if (order === 'after its failure') await fail();
  await show();
  end(1);
  await fail();
  await conversation.start();
  // The failed delivery, the snapshot and the end of the agent could each return the prompt. It
  // must stand here once.
  expect(draft()).toBe('A thought');
});

test('a prompt that is refused after the page was loaded again comes back, too', async () => {
  let id = '';
  const told = (revision: number, deliveryStatus: string) => {
    const prompt = { id, kind: 'user', text: 'A thought', submissionId: id, deliveryStatus, turnId: null };
    const session = { id: 's', instanceId: 'life 1', isConfirmed: true };
    const display = { ...EMPTY_AGENT_DISPLAY, parts: [prompt] };
    return { revision, session, display, capabilities: {} };
  };
  const itemId = crypto.randomUUID();
  const { conversation } = converse(null, async (commandId) => void (id = commandId), {}, undefined, itemId);
  await conversation.start();
  conversation.setDraft('A thought');
  await conversation.send();
  conversation.dispose();

  const resumeAgentSession = async () => told(1, 'queued');
  const { conversation: next, host } = converse(null, undefined, { resumeAgentSession }, undefined, itemId);
  await next.start();
  // The agent still has it in its queue, so it is not given back yet.
  expect(next.getState().draft.text).toBe('');
  // The page that sent the prompt is gone. The new one learns from this status alone that it was
  // refused.
  host().postMessage({ snapshot: told(2, 'rejected') });
  await expect.poll(() => next.getState().draft.text).toBe('A thought');
});

test.each<[occasion: string, leave: (conversation: AgentConversation) => void]>([
  ['another conversation begins', (conversation) => void conversation.beginAnew()],
  ['a model of another connection is chosen', (conversation) => conversation.choose({ model: 'b' })],
])('when %s, an agent that cannot be ended is not shown as one that still listens', async (_, leave) => {
  const { conversation } = converse(null, undefined, {
    createAgentSession: async () => ({
      revision: 1,
      session: { id: 's', instanceId: 'i', isConfirmed: true, selectedModel: 'a' },
      display: EMPTY_AGENT_DISPLAY,
      capabilities: {},
      models: ['a', 'b'].map((model) => ({ model, connectionId: `of ${model}` })),
    }),
    closeAgentSession: () => Promise.reject(new Error('It is still there.')),
  });
  await conversation.start();
  leave(conversation);
  conversation.setDraft('Hello');
  // Leaving has set the phase to starting, so this waits for a successor that never comes.
  void conversation.send();
  // `endSession` sets the phase back to open for a moment, as `lose` would otherwise do nothing;
  // that ends it and returns the waiting words.
  await expect.poll(() => conversation.getState().phase).toBe('ended');
  const failure = { message: 'It is still there.' };
  expect(conversation.getState()).toMatchObject({ failure, waiting: null, draft: { text: 'Hello' } });
});

test('a long text is kept when its page goes, and one that is too long for that can be written all the same', async () => {
  const { conversation } = converse();
  await conversation.start();
  const text = 'x'.repeat(100_000);
  conversation.setDraft(text);
  dispatchEvent(new Event('pagehide'));
  const { conversation: next } = converse('s');
  await next.start();
  expect(next.getState().draft.text).toBe(text);

  // More than the storage of a page usually takes. The error from storing it is caught in
  // `keepDraft`, and the draft in memory is untouched.
  const longest = 'x'.repeat(12_000_000);
  next.setDraft(longest);
  dispatchEvent(new Event('pagehide'));
  expect(next.getState().draft.text).toBe(longest);
});
