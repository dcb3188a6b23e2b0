/*
 * Exercises `createHostRpc` by wiring two sides together in memory, or by feeding raw messages to
 * a single side. A call on `page` passes through `sendTo` into the other side's `receive`, and its
 * answer returns the same way. Several tests end on `diagnostics`, because counts or bytes that
 * were not given back would use up the room for later calls.
 */
import { expect, test, vi } from 'vitest';
import { createHostRpc, type HostRpc, type HostRpcMessage, type HostRpcOptions } from './host-rpc.ts';

/** Two sides that hear each other a step later, as over a port. */
function connect(options: Partial<HostRpcOptions>, generation = 'one') {
  const sent: HostRpcMessage[] = [];
  const sides: HostRpc[] = [];
  const sendTo = (side: number) => (message: HostRpcMessage) => {
    sent.push(message);
    // The side is looked up only when the microtask runs, since `sides` is still empty when
    // `sendTo` is called. The clone keeps both sides from sharing objects.
    queueMicrotask(() => void sides[side]!.receive(structuredClone(message)));
  };
  sides.push(
    createHostRpc({ ...options, generation: 'one', send: sendTo(1) }),
    createHostRpc({ ...options, generation, send: sendTo(0) }),
  );
  return { page: sides[0]!, host: sides[1]!, sent };
}

test('answers find their calls in any order, and a failure keeps its code', async () => {
  const { page } = connect({
    async handle(method, [value]) {
      if (method === 'fail') throw Object.assign(new Error('x'.repeat(5_000)), { code: value });
      if (value === 'slow') await new Promise((resolve) => void setTimeout(resolve, 10));
      return `${method} ${String(value)}`;
    },
  });
  const order: unknown[] = [];
  const calls = ['slow', 'fast'].map((value) =>
    page.call('do', [value]).then((answer) => order.push(answer)),
  );
  await Promise.all(calls);
  expect(order).toEqual(['do fast', 'do slow']);
  await expect(page.call('fail', ['NOT_HERE'])).rejects.toMatchObject({
    code: 'NOT_HERE',
    message: 'x'.repeat(2_000),
  });
  // Without an argument `value` is undefined, so the error brings no code and the fallback
  // applies.
  await expect(page.call('fail')).rejects.toMatchObject({ code: 'HOST_FAILED' });
  expect(page.diagnostics()).toMatchObject({ pending: 0, pendingBytes: 0 });
});

test('neither too many calls nor too large ones get through, and room comes back', async () => {
  const answers: (() => void)[] = [];
  const { page, host } = connect({
    maxPending: 2,
    maxMessageBytes: 200,
    handle: (method) =>
      method === 'long' ? 'x'.repeat(300) : new Promise<void>((done) => answers.push(done)),
  });
  await expect(page.call('large', ['x'.repeat(200)])).rejects.toMatchObject({ code: 'HOST_BUSY' });
  // The request fits, but the host's `answer` throws on the 300 characters and `takeRequest` sends
  // this short error instead.
  await expect(page.call('long')).rejects.toMatchObject({
    code: 'HOST_MESSAGE_BUDGET',
    message: 'Host message exceeds its byte budget.',
  });
  const waiting = [page.call('wait'), page.call('wait')];
  await expect(page.call('wait')).rejects.toMatchObject({ code: 'HOST_BUSY' });
  // The handler runs a step after the call, so there is nothing to release before this.
  await vi.waitUntil(() => answers.length === 2);
  expect(host.diagnostics().incoming).toBe(2);
  for (const answer of answers) answer();
  await Promise.all(waiting);
  expect(host.diagnostics()).toMatchObject({ incoming: 0, incomingBytes: 0 });
});

test('an unanswered call ends by itself, is not sent again, and a late answer changes nothing', async () => {
  let answer = (): void => {};
  const { page, sent } = connect({ handle: () => new Promise<void>((done) => (answer = done)) });
  await expect(page.call('wait', [], { timeoutMs: 5 })).rejects.toMatchObject({
    code: 'HOST_DELIVERY_UNKNOWN',
  });
  answer();
  // The late result finds no pending id. A repeated request would show up in `sent` as well.
  await vi.waitUntil(() => sent.length === 2);
  expect(sent.map(({ type }) => type)).toEqual(['request', 'result']);
  expect(page.diagnostics()).toMatchObject({ pending: 0, pendingBytes: 0 });
});

test('repeated and foreign messages do nothing', async () => {
  const handle = vi.fn();
  const send = vi.fn();
  const host = createHostRpc({ generation: 'one', send, handle });
  // Starting at id 2 makes id 1 an older one below, while id 3 would be accepted if nothing else
  // were wrong with the message.
  const request = { version: 1, generation: 'one', type: 'request', id: 2, method: 'do', args: [] };
  await host.receive(request);
  const ignored = [
    request,
    { ...request, id: 1 },
    { ...request, id: 2.5 },
    { ...request, id: 3, generation: 'two' },
    { ...request, id: 3, version: 2 },
    { ...request, id: 3, args: 'none' },
    null,
  ];
  for (const message of ignored) await host.receive(message);
  expect(handle).toHaveBeenCalledTimes(1);
  expect(send).toHaveBeenCalledTimes(1);
});

test('closing fails what waits, for the reason given', async () => {
  // This handler never answers, so only `close` can end the call before its timeout.
  const { page } = connect({ handle: () => new Promise(() => {}) });
  const waiting = page.call('wait');
  const reason = new Error('It has crashed.');
  page.close(reason);
  await expect(waiting).rejects.toBe(reason);
  await expect(page.call('wait')).rejects.toMatchObject({ code: 'HOST_CLOSED' });
});
