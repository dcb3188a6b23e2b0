/*
 * Runs the activation service against a real journal in a temporary folder, with made-up routes in
 * place of real agents. Each test drives it through its public methods and waits for the statuses
 * it announces, since the work goes on after `start` has answered. Starting a second service on
 * the same folder plays the next run of the application.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import type { ActivationSnapshot } from '#shared/agents/activation/activation-snapshot.ts';
import { ActivationError } from './activation-error.ts';
import { createActivationJournal } from './activation-journal.ts';
import { createActivationService, type ActivationRoute } from './activation-service.ts';

/** A start of the application, for which an agent is there or not and can be installed or not. */
function start(folder: string, route: Partial<ActivationRoute> = {}) {
  // One entry for each announced change, with the statuses of all operations joined by commas.
  // With a single agent, the last entry is simply its present status.
  const seen: string[] = [];
  const onReady = vi.fn();
  const service = createActivationService({
    // Without changes, the agent is missing and cannot be installed by the application, which
    // leads to `setup-required`. `hermes` has no route at all.
    findRoute: (id) => (id === 'hermes' ? null : { install: null, isInstalled: async () => false, ...route }),
    journal: createActivationJournal(path.join(folder, 'journal.json')),
    onChanged: ({ operations }) => void seen.push(operations.map(({ status }) => status).join()),
    onReady,
  });
  // Ends installations that would otherwise wait for good, and lets the last journal write finish.
  onTestFinished(service.stopAll);
  return { service, seen, onReady };
}

/** An installation that only ends when it is stopped. */
const installing: ActivationRoute['install'] = ({ signal }) =>
  new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason as Error)));

/**
 * Gives lines such as `codex failed download`. An error code of null joins as nothing, and the
 * trim removes the space it leaves.
 */
const stateOf = ({ operations }: ActivationSnapshot) =>
  operations.map(({ setupId, status, errorCode }) => [setupId, status, errorCode].join(' ').trim());

test('who has followed the guide has the agent found', async () => {
  let isThere = false;
  const { service, seen, onReady } = start(makeTestFolder(), { isInstalled: async () => isThere });
  const [operation] = (await service.start('claude')).operations;
  await vi.waitFor(() => expect(seen.at(-1)).toBe('setup-required'));
  // A second start while the first still waits for the user joins it, which the unchanged id
  // shows.
  expect((await service.start('claude')).operations[0]!.operationId).toBe(operation!.operationId);
  isThere = true;
  // The same operation is looked at again, and this time the route finds the agent. `onReady`
  // comes only when that work has ended, hence the wait.
  await service.check(operation!.operationId);
  await vi.waitFor(() => expect(onReady).toHaveBeenCalledOnce());
  expect(stateOf(await service.read())).toEqual(['claude ready']);
});

test('an installation can be stopped at any time, and one that fails says why', async () => {
  const { service, seen } = start(makeTestFolder(), { install: installing });
  const [operation] = (await service.start('codex')).operations;
  await vi.waitFor(() => expect(seen.at(-1)).toBe('installing'));
  // The answer comes before the installation has reacted to the abort, so it is still
  // `cancelling`. `stopAll` then waits until it has become `cancelled`.
  expect(stateOf(await service.cancel(operation!.operationId))[0]).toMatch(/^codex cancelling/);
  await service.stopAll();
  expect(stateOf(await service.read())).toEqual(['codex cancelled']);

  const failing = start(makeTestFolder(), { install: () => Promise.reject(new ActivationError('download')) });
  await failing.service.start('codex');
  await vi.waitFor(() => expect(failing.seen.at(-1)).toBe('failed'));
  expect(stateOf(await failing.service.read())).toEqual(['codex failed download']);
});

test('what was under way when the application ended is interrupted, and can be begun again', async () => {
  const folder = makeTestFolder();
  const { service, seen } = start(folder, { install: installing });
  await service.start('codex');
  await vi.waitFor(() => expect(seen.at(-1)).toBe('installing'));
  // Windows are told before the journal is written. The next service may only read the file once
  // `installing` is really in it.
  await vi.waitFor(() =>
    expect(readFileSync(path.join(folder, 'journal.json'), 'utf8')).toContain('installing'),
  );

  // The first service is not stopped, so the file still says `installing`, as it would after a
  // crash. Although the agent could now be found, loading does not look for it and only marks the
  // operation as interrupted.
  const next = start(folder, { isInstalled: async () => true }).service;
  const [interrupted] = (await next.read()).operations;
  expect(stateOf(await next.read())).toEqual(['codex interrupted interrupted']);
  await next.dismiss(interrupted!.operationId);
  expect((await next.read()).operations).toEqual([]);
});

test('what an earlier release has written down is carried over', async () => {
  const folder = makeTestFolder();
  const steps = ['prepare', 'install', 'login', 'verify'].map((id) => ({ id, status: 'complete' }));
  const known = { displayName: 'Agent', steps, errorCode: null, updatedAt: 1 };
  // One record for each way through the translation: signing in with the program there becomes
  // ready, signing in without it becomes interrupted, and an ordinary failure keeps its own error.
  const operations = [
    { ...known, operationId: 'a', setupId: 'codex', status: 'authenticating', installed: true },
    { ...known, operationId: 'b', setupId: 'claude', status: 'detected', installed: false },
    {
      ...known,
      operationId: 'c',
      setupId: 'cursor',
      status: 'failed',
      errorCode: 'download',
      installed: false,
    },
  ];
  // No `schemaVersion`, and `operations` at the top level: that is how the journal recognises the
  // older form.
  writeFileSync(path.join(folder, 'journal.json'), JSON.stringify({ epoch: 'e', revision: 4, operations }));
  const { service } = start(folder);
  expect(stateOf(await service.read())).toEqual([
    'codex ready',
    'claude interrupted interrupted',
    'cursor failed download',
  ]);
});

test.each([
  ['half a file', '{"schemaVersion":2,"snap'],
  ['one of a later version', '{"schemaVersion":3,"snapshot":{"operations":[]}}'],
])('%s costs no agent', async (_, text) => {
  const folder = makeTestFolder();
  writeFileSync(path.join(folder, 'journal.json'), text);
  const { service } = start(folder);
  expect(stateOf(await service.read())).toEqual([]);
  await service.start('claude');
  await service.stopAll();
  // The unreadable file under its new name, and the journal written anew by `start`. A single file
  // would mean that the old content was overwritten.
  expect(readdirSync(folder)).toHaveLength(2);
});
