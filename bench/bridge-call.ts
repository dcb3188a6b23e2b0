/*
 * Measures a round trip from the page to the main process through the desktop bridge. The
 * application starts with a temporary folder, and its page runs the whole measurement itself, so
 * the connection that drives the browser is not part of the times. A local WebSocket server that
 * returns each message gives the comparison.
 */
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { WebSocketServer } from 'ws';
import { launchApplication } from '../e2e/launch.ts';
import { median, type Figure } from './parts/figure.ts';
import { waitForPage } from './parts/wait-for-page.ts';

const MOST_MS = 1;

/** A page asks the main process for something small and waits for the answer. */
export async function measure(): Promise<Figure> {
  const folder = mkdtempSync(path.join(tmpdir(), 'marrovek-bench-'));
  // Port 0 lets the system choose a free port, which can be read only once the server listens.
  // Compression is off, so the echo costs little beyond the transport.
  const echo = new WebSocketServer({ host: '127.0.0.1', port: 0, perMessageDeflate: false });
  echo.on('connection', (socket) => socket.on('message', (data) => socket.send(data)));
  await once(echo, 'listening');
  const application = launchApplication({ folder });
  try {
    const page = await waitForPage(await application.connect(), 'http://marrovek.localhost/');
    const { calls, echoes } = await page.evaluate(measureInPage, (echo.address() as AddressInfo).port);
    const value = median(calls);
    return {
      name: 'Median of a bridge call',
      unit: 'ms',
      value,
      limit: { value: median(echoes), of: 'a bare WebSocket' },
      wanted: { text: `at most ${MOST_MS} ms`, reached: value <= MOST_MS },
    };
  } finally {
    // The application has to end before its folder is removed; the retries help when files are
    // released late.
    await application.end();
    echo.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** The page's clock is coarse, so each value is the mean of several round trips. */
async function measureInPage(port: number): Promise<{ calls: number[]; echoes: number[] }> {
  const socket = new WebSocket(`ws://127.0.0.1:${port}`);
  await new Promise((resolve) => socket.addEventListener('open', resolve));
  const echo = () =>
    new Promise((resolve) => {
      // The listener is in place before the message leaves, and it goes after one answer, so trips
      // do not add up listeners.
      socket.addEventListener('message', resolve, { once: true });
      socket.send('{"channel":"build-info:get"}');
    });
  const call = () => marrovekDesktop!.getBuildInfo();

  async function time(roundTrip: () => Promise<unknown>): Promise<number> {
    const start = performance.now();
    // The trips run one after another. Ten that take 6 ms together count as 0.6 ms each, finer
    // than a coarse clock shows for one.
    for (let trip = 0; trip < 10; trip += 1) await roundTrip();
    return (performance.now() - start) / 10;
  }
  const calls: number[] = [];
  const echoes: number[] = [];
  for (let round = 0; round < 200; round += 1) {
    // Both kinds alternate, so a slow moment does not fall on one of them alone.
    calls.push(await time(call));
    echoes.push(await time(echo));
  }
  return { calls, echoes };
}
