/*
 * Tests the inventory with real files and with inspections that are only functions, so no agent
 * program runs. The tests count or hold back those inspections to show when an answer is shared,
 * remembered, replaced or asked for again. Several inventories on one file play the part of
 * restarts.
 */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import type { AgentLocalConnection } from '#shared/agents/installed/local-connection.ts';
import { createLocalAgentInventory } from './local-agent-inventory.ts';

type Told = Omit<AgentLocalConnection, 'scannedAt'>;

const HOUR_MS = 60 * 60_000;

function tell(version: string, failureCode: string | null = null): Told {
  return { version, isReady: failureCode === null, failureCode };
}

/** Inventories that share a file, as those of one application after another. Each tells what it has asked. */
function setUp() {
  const filePath = path.join(makeTestFolder(), 'inventory.json');
  const asked: string[] = [];
  const start = (answers: Readonly<Record<string, Told>>) =>
    createLocalAgentInventory(filePath, async (agentId) => {
      asked.push(agentId);
      return answers[agentId]!;
    });
  return { filePath, start, asked };
}

test('whoever asks meanwhile shares the answer, and a refresh replaces it for all', async () => {
  const answers: ((told: Told) => void)[] = [];
  const signals: AbortSignal[] = [];
  const inventory = createLocalAgentInventory(path.join(makeTestFolder(), 'file'), (_id, signal) => {
    signals.push(signal);
    return new Promise((resolve) => answers.push(resolve));
  });
  const first = [inventory.discover('codex', false), inventory.discover('codex', false)];
  // The inventory reads its file before it inspects. Waiting here makes sure the refresh
  // interrupts an inspection that has already begun.
  await vi.waitUntil(() => answers.length === 1);
  const refreshed = inventory.discover('codex', true);
  await vi.waitUntil(() => answers.length === 2);
  expect(signals.map(({ aborted }) => aborted)).toEqual([true, false]);
  // The first scan sees its signal aborted, drops this answer and joins the refresh, so even the
  // first two callers get 2.0.0.
  answers[0]!(tell('1.0.0', 'RUNTIME_DISCOVERY_FAILED')); // it was ended
  answers[1]!(tell('2.0.0'));
  const told = await Promise.all([...first, refreshed, inventory.discover('codex', false)]);
  for (const each of told) expect(each).toMatchObject(tell('2.0.0'));
  expect(answers).toHaveLength(2);
});

test('an answer is good for a day, also when the application starts again', async () => {
  // Only `Date` is faked; real timers keep running for the file work.
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const { start, asked } = setUp();
  // Each row is the hour on the clock and the number of inspections so far. At 24.9 the answer
  // from hour 1 is 23.9 hours old and still good; at 25 it is exactly 24 and no longer is. Back at
  // 24, the answer from hour 25 has an age of minus one hour, which does not count either.
  for (const [hours, times] of [
    [1, 1],
    [24.9, 1],
    [25, 2],
    [24, 3], // the clock was wrong
  ] as const) {
    vi.setSystemTime(hours * HOUR_MS);
    const inventory = start({ codex: tell('1.0.0') });
    expect(await inventory.discover('codex', false)).toMatchObject(tell('1.0.0'));
    await inventory.discover('codex', false);
    expect(asked).toHaveLength(times);
  }
});

test('what is wrong with an agent is never remembered, and hides no other one', async () => {
  const { start, asked } = setUp();
  const answers = { codex: tell('1.0.0'), claude: tell('2.0.0', 'KEY_REQUIRED') };
  for (const inventory of [start(answers), start(answers)]) {
    for (let times = 0; times < 2; times += 1) {
      expect(await inventory.discover('claude', false)).toMatchObject(answers.claude);
      expect(await inventory.discover('codex', false)).toMatchObject(answers.codex);
    }
  }
  // The first inventory asks both, then only `claude` again. The second takes `codex` from the
  // file and asks `claude` twice.
  expect(asked).toEqual(['claude', 'codex', 'claude', 'claude', 'claude']);
});

test.each([
  'no record',
  '{"version":2,"connections":{"codex":{"version":"1.0.0","isReady":true,"scannedAt":NOW}}}',
  '{"version":3,"connections":{"codex":{"version":"/home/secret","isReady":true,"scannedAt":NOW}}}',
  `{"version":3,"connections":{"codex":{"version":"1.0.0","isReady":true,"scannedAt":NOW}}}${' '.repeat(65_536)}`,
])('the agents are asked when the file holds %.60s', async (content) => {
  const { filePath, start } = setUp();
  // The time is filled in when the test runs, so no record is turned down for its age.
  writeFileSync(filePath, content.replace('NOW', String(Date.now())));
  expect(await start({ codex: tell('3.0.0') }).discover('codex', false)).toMatchObject(tell('3.0.0'));
});
