/*
 * Runs a shell script as the browser, kills only its main process and checks that `exited` still
 * settles.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startBrowser } from './browser-process.ts';

/** Answers the first call, and has a helper that shares its output. */
const BROWSER = String.raw`#!/bin/sh
sleep 999 3>&- 4>&- &
printf '{"id":1,"result":{}}\0' >&4
exec sleep 999`;

test.runIf(process.platform !== 'win32')(
  'a browser that was killed has ended, although its helper hangs',
  async () => {
    const profileFolder = mkdtempSync(path.join(tmpdir(), 'browser-'));
    onTestFinished(() => rmSync(profileFolder, { recursive: true }));
    const program = path.join(profileFolder, 'browser');
    writeFileSync(program, BROWSER, { mode: 0o755 });
    const setup = { program, profileFolder, hostRules: [], headless: true, switches: [] };
    const { pid, exited } = await startBrowser(setup);
    // The negative pid reaches the whole group, which exists because the spawn is detached; the
    // helper survives the kill below.
    onTestFinished(() => void process.kill(-pid, 'SIGKILL'));
    process.kill(pid, 'SIGKILL');
    // The helper keeps stdout open, so 'close' stays away and the timer begun at 'exit' answers
    // after two seconds; a signal leaves no code, hence null.
    expect(await exited).toBe(null);
  },
);
