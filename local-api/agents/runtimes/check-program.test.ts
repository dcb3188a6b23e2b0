import { readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '../../test-folder.ts';
import { findAgentRuntime } from './agent-runtimes.ts';
import { checkAgentProgram } from './check-program.ts';

/** Asks a program that writes down where it is run and with what, and then does what `script` says. */
async function check(runtimeId: string, script: string) {
  const folder = makeTestFolder();
  const program = path.join(folder, 'agent');
  const log = path.join(folder, 'log');
  writeFileSync(program, `#!/bin/sh\necho "$PWD" "$@" >> '${log}'\n${script}\n`, { mode: 0o755 });
  const environment = { PATH: process.env['PATH'] };
  const outcome = await checkAgentProgram(findAgentRuntime(runtimeId)!, {
    executablePath: program,
    environment,
  }).then(
    ({ version: found }) => found,
    (error: { readonly code: string }) => error.code,
  );
  const runs = readFileSync(log, 'utf8').trim().replaceAll(homedir(), '~').split('\n');
  return { outcome, runs };
}

const version = (text: string, others = '') => `[ "$1" = --version ] && echo '${text}' && exit\n${others}`;

test.each([
  ['codex', version('codex-cli 0.144.10'), '0.144.10'],
  ['codex', version('codex-cli 0.144.0'), 'RUNTIME_VERSION_UNSUPPORTED'],
  ['claude', version('pong'), 'RUNTIME_VERSION_UNVERIFIED'],
  ['claude', 'echo 2.1.0; exit 1', 'RUNTIME_VERSION_UNVERIFIED'],
  ['cursor', version('2026.09.18-9a7762b', 'echo "Logged in as a@b"'), '2026.09.18'],
  ['cursor', version('2026.09.18', 'echo "Not logged in" >&2; exit 1'), 'AUTHENTICATION_REQUIRED'],
  ['cursor', version('2026.09.18', 'echo "Your session has expired"'), 'AUTHENTICATION_REQUIRED'],
  ['cursor', version('2026.09.18', 'kill -9 $$'), '2026.09.18'], // its start will tell
  ['hermes', version('0.16.2', 'echo "hermes acp check ok"'), '0.16.2'],
  ['hermes', version('0.16.2', 'echo "missing: acp"; exit 1'), 'PROTOCOL_UNAVAILABLE'],
  ['workbuddy-china', version('v2.117.0', 'echo "  --acp, speak it"'), '2.117.0'],
  ['workbuddy-china', version('v2.117.0', 'echo "  --acp-port"'), 'RUNTIME_VERSION_UNSUPPORTED'],
])('%s, which does %j, is %s', async (runtimeId, script, expected) => {
  expect((await check(runtimeId, script)).outcome).toBe(expected);
});

test('one that is too old is asked nothing else, and all are asked in the home folder', async () => {
  expect((await check('hermes', version('0.15.9'))).runs).toEqual(['~ --version']);
  expect((await check('hermes', version('0.16.0'))).runs).toEqual(['~ --version', '~ acp --check']);
});
