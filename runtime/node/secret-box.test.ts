/*
 * Tries the secret box on a real keyring daemon, inside a private D-Bus session and a temporary
 * home. The box asks the keyring through child processes that inherit process.env, so the stubbed
 * variables decide which keyring it reaches. The home and the session are shared variables, so
 * these tests must run one after another.
 */
import { spawn, spawnSync, type ChildProcess } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { createSecretBox } from './secret-box.ts';

/**
 * Null instead of a test run selects the system's keyring. A new box has no key in memory, so it
 * stands for a later run of the application.
 */
const openBox = (application = 'test.marrovek') => createSecretBox(() => application, null);
let home: string;
let session: ChildProcess | null = null;

beforeEach(() => {
  home = mkdtempSync(path.join(tmpdir(), 'keyring-'));
  for (const name of ['HOME', 'XDG_DATA_HOME', 'XDG_RUNTIME_DIR']) vi.stubEnv(name, home);
  vi.stubEnv('DISPLAY', undefined); // a dialog that asks for the password fails at once
  // No bus listens here, so the user's own keyring stays out of reach until startSession puts in a
  // real address.
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', `unix:path=${home}/nobody`);
});
afterEach(async () => {
  await endSession();
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true });
});

/** A login of the user; the keyring in the home folder outlives it. */
async function startSession(keyring: 'unlocked' | 'locked'): Promise<void> {
  // The shell prints the address and then blocks on read; the bus lives as long as this command
  // does.
  session = spawn('dbus-run-session', ['sh', '-c', 'echo "$DBUS_SESSION_BUS_ADDRESS"; read wait'], {
    stdio: ['pipe', 'pipe', 'ignore'],
  });
  const address = await new Promise((resolve) => session!.stdout!.once('data', resolve));
  // Has to be set before the daemon starts, which finds its bus through it.
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', String(address).trim());
  const how = keyring === 'unlocked' ? '--unlock' : '--start';
  const daemon = spawn('gnome-keyring-daemon', [how, '--components=secrets'], {
    stdio: ['pipe', 'pipe', 'ignore'],
  });
  daemon.stdin.end('password');
  await text(daemon.stdout);
}
async function endSession(): Promise<void> {
  if (session === null) return;
  // Listens before the newline lets the shell end, so the exit cannot be missed.
  const ended = new Promise((resolve) => session!.once('exit', resolve));
  session.stdin!.end('\n');
  await ended;
  session = null;
}

const isInstalled = (program: string) => spawnSync(program, ['--version']).error === undefined;
const hasKeyring = isInstalled('dbus-run-session') && isInstalled('gnome-keyring-daemon');

describe.skipIf(!hasKeyring)('with a keyring (needs dbus-run-session and gnome-keyring-daemon)', () => {
  test('a text is read by a later run of the same application, and by nobody else', async () => {
    await startSession('unlocked');
    const box = openBox();
    // An empty keyring counts as available: reading null is an answer, not a failure.
    expect(await box.available()).toBe(true);
    // Both come before there is a key.
    const [sealed, again] = await Promise.all([box.encrypt('pässword'), box.encrypt('pässword')]);
    // Each call draws a new nonce, so equal texts differ when sealed. Both still share one key,
    // because simultaneous calls wait for the same making of it.
    expect(Buffer.from(sealed).equals(again)).toBe(false);
    expect(await openBox().decrypt(sealed)).toBe('pässword');
    expect(await openBox().decrypt(again)).toBe('pässword');

    await expect(openBox('another').decrypt(sealed)).rejects.toThrow('no longer holds the key');
    // One changed byte each in the version (0), the nonce (1 to 12), the tag (13 to 28) and the
    // text.
    for (const changed of [0, 1, 20, sealed.length - 1]) {
      const forged = Uint8Array.from(sealed, (byte, index) => (index === changed ? byte ^ 1 : byte));
      await expect(box.decrypt(forged)).rejects.toThrow();
    }
    // 20 bytes are fewer than the 29 that come before the text.
    await expect(box.decrypt(sealed.subarray(0, 20))).rejects.toThrow('no sealed text');
  });

  test('a locked keyring counts as none, and keeps its key for later', async () => {
    await startSession('unlocked');
    const sealed = await openBox().encrypt('text');
    await endSession();

    await startSession('locked');
    const box = openBox();
    expect(await box.available()).toBe(false);
    await expect(box.encrypt('other')).rejects.toThrow('keyring');
    await endSession();
    await startSession('unlocked');
    // The same box that was refused above: a failed reading is not remembered, so it asks again.
    expect(await box.available()).toBe(true);
    expect(await box.decrypt(sealed)).toBe('text');
  });
});

test.runIf(process.platform === 'linux')('without a keyring nothing is sealed', async () => {
  const box = openBox();
  expect(await box.available()).toBe(false);
  await expect(box.encrypt('text')).rejects.toThrow('keyring');
});
