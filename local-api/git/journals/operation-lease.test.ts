import { existsSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { uptime } from 'node:os';
import path from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { makeTestFolder } from '../../test-folder.ts';
import { acquireOperationLease } from './operation-lease.ts';

let file: string;
beforeEach(() => {
  file = path.join(makeTestFolder(), 'work.lease.json');
});

const DEAD = 2 ** 30;
const leave = (pid: number, owner_token: string = crypto.randomUUID()) =>
  writeFileSync(file, JSON.stringify({ version: 1, owner_token, pid }));

test.each<[left: string, isFree: boolean, leave: () => void, secondsAgo?: number]>([
  ['of a process that has ended', true, () => leave(DEAD)],
  ['of a running process', false, () => leave(process.ppid), uptime() / 2],
  ['of an earlier process with this id', true, () => leave(process.pid)],
  ['from before a power cut, by an id that runs again', true, () => leave(process.ppid), uptime() + 60],
  ['that is being written', false, () => writeFileSync(file, '')],
  ['that was never finished', true, () => writeFileSync(file, ''), 31],
  ['whose token is a way to other files', true, () => leave(DEAD, '/../../x'), 31],
])('a lease %s: free is %s', async (_, isFree, leaveIt, secondsAgo = 0) => {
  leaveIt();
  const modified = Date.now() / 1000 - secondsAgo;
  utimesSync(file, modified, modified);
  const lease = await acquireOperationLease(file);
  expect(lease !== null).toBe(isFree);
  await lease?.release();
  expect(existsSync(file)).toBe(!isFree);
});

test('of many who find a left lease at the same time, one gets it; and it leaves nothing behind', async () => {
  for (let round = 0; round < 20; round += 1) {
    leave(DEAD);
    const all = await Promise.all(Array.from({ length: 12 }, () => acquireOperationLease(file)));
    const got = all.filter((lease) => lease !== null);
    expect(got).toHaveLength(1);
    expect(await acquireOperationLease(file)).toBeNull();
    await got[0]!.release();
    expect(readdirSync(path.dirname(file))).toEqual([]);
  }
});

test('whoever is late to release leaves the lease of the next one alone', async () => {
  const lease = await acquireOperationLease(file);
  leave(process.ppid);
  const next = readFileSync(file, 'utf8');
  await lease!.release();
  expect(readFileSync(file, 'utf8')).toBe(next);
});
