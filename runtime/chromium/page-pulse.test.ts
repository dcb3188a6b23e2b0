/*
 * Checks on fake timers what happens to a page that never answers: the hang is reported once
 * either way, but the page is ended only if the browser itself still responds.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { DevToolsSession } from './devtools-connection.ts';
import { watchPulse } from './page-pulse.ts';

test.each([
  ['is stopped, and then ended', 'answers', ['Runtime.terminateExecution', 'Page.crash']],
  ['stays while the browser itself has too much to do', 'is busy', []],
])('a page that gives no sign of life %s', async (_, browser, expected) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // It never settles, so even the attempt to stop the script gets no answer, and the crash has to
  // follow.
  const never = new Promise<never>(() => {});
  const sent: string[] = [];
  const session = {
    on: () => () => {},
    send(method: string) {
      sent.push(method);
      return never;
    },
    connection: { browser: { send: () => (browser === 'answers' ? Promise.resolve({}) : never) } },
  } as unknown as DevToolsSession;
  const onHang = vi.fn<() => void>();
  watchPulse(session, { onHang, onStop() {} });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(onHang).toHaveBeenCalledOnce();
  expect(sent).toEqual(['Runtime.evaluate', ...expected]);
});
