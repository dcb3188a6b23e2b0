/*
 * Compares new conversations in two windows that each have a working local model, while the second
 * also has eight connections to a server that never answers. The windows take turns within each
 * round, so both meet the same state of the machine. Their order matters throughout: the first
 * gives the limit, the second the value.
 */
import { createServer, type AddressInfo } from 'node:net';
import type { Page } from 'playwright';
import type { DesktopWith } from '#shared/has-service.ts';
import { connectModel } from '../e2e/connect-model.ts';
import { talkTo } from './parts/agent-window.ts';
import { median, type Figure } from './parts/figure.ts';
import { openProjectWindow } from './parts/project-window.ts';

const ROUNDS = 7;
const MOST = 1.1;
const SILENT = 8;

/** Servers that don't answer, behind a network that is switched off say, must not hold up the others. */
export async function measure(): Promise<Figure> {
  // Connections are accepted and then left without a reply, so a client isn't refused but kept
  // waiting. Port 0 lets the system pick a free one.
  const silent = createServer(() => {}).listen(0, '127.0.0.1');
  const windows = [
    await openProjectWindow({ 'notes.txt': '' }),
    await openProjectWindow({ 'notes.txt': '' }),
  ];
  try {
    const pages = windows.map(({ page }) => page);
    const servers = await Promise.all(pages.map((page) => connectModel(page, () => ({ text: 'Yes.' }))));
    // Only the second window gets the silent models; they are saved before the first conversation
    // is timed.
    await addSilentModels(pages[1]!, (silent.address() as AddressInfo).port);
    const times: [number[], number[]] = [[], []];
    for (const page of pages) await page.getByRole('button', { name: 'Agents and terminals' }).click();
    for (let round = 0; round <= ROUNDS; round += 1) {
      for (const [index, page] of pages.entries()) {
        const agent = page.getByRole('button', { name: 'Built-in Agent', exact: true });
        await agent.waitFor();
        const time = await talkTo(agent);
        // Closing the agent makes the next round start a new conversation instead of going on with
        // this one.
        await page.getByRole('button', { name: 'Close Built-in Agent' }).click();
        if (round > 0) times[index]!.push(time); // the first time it reads its own files
      }
    }
    for (const server of servers) await server[Symbol.asyncDispose]();
    const [limit, value] = [median(times[0]), median(times[1])];
    return {
      name: `A new conversation with a local model beside ${SILENT} silent servers`,
      unit: 'ms',
      value,
      limit: { value: limit, of: 'the same without them' },
      wanted: { text: `at most ${MOST} times`, reached: value <= MOST * limit },
    };
  } finally {
    silent.close();
    for (const window of windows) await window.end();
  }
}

/** Completes when all have stayed silent once. */
function addSilentModels(page: Page, port: number): Promise<void> {
  return page.evaluate(
    async ({ baseUrl, count }) => {
      const bridge = (globalThis as unknown as { marrovekDesktop: DesktopWith<'model-connections'> })
        .marrovekDesktop;
      const settings = { driver: 'openai-compatible', auth: 'none', baseUrl };
      const names = Array.from({ length: count }, (_, index) => `Silent ${index}`);
      // The connections are saved side by side, so silent servers are waited for together and not
      // one after another.
      await Promise.all(names.map((name) => bridge.modelConnections.save({ ...settings, name } as never)));
    },
    { baseUrl: `http://127.0.0.1:${port}/v1`, count: SILENT },
  );
}
