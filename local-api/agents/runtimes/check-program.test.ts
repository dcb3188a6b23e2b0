/*
 * Tests the check before an agent's start and the inspection that reports on an agent, mostly with
 * small shell scripts in the place of the programs. A script answers the version question and then
 * whatever else the runtime asks, and it logs its runs, so that a test can expect the outcome as
 * well as the questions that led to it. The last tests put the account question to real programs;
 * those for Claude Code and Codex are skipped where the program is not found.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '../../test-folder.ts';
import { runProgram } from '../../programs/run-program.ts';
import { foundProgram } from '../test-conversation.ts';
import { preparePi } from '../test-pi.ts';
import type { AgentProgram } from './agent-runtime.ts';
import { findAgentRuntime } from './agent-runtimes.ts';
import { claudeProgram } from './claude/test-claude.ts';
import { codexProgram } from './codex/test-codex.ts';
import { checkAgentProgram, inspectAgentProgram } from './check-program.ts';

/** A program that writes down where it is run and with what, and then does what `script` says. */
function makeProgram(script: string) {
  const folder = makeTestFolder();
  const executablePath = path.join(folder, 'agent');
  const log = path.join(folder, 'log');
  // The run is logged before the script begins, so a question is noted also when the program then
  // fails or kills itself. The mode lets the file be started directly.
  writeFileSync(executablePath, `#!/bin/sh\necho "$PWD" "$@" >> '${log}'\n${script}\n`, { mode: 0o755 });
  return {
    program: { executablePath, environment: { PATH: process.env['PATH'], HOME: folder } },
    // The home folder is shortened to `~`, so that the expected runs do not depend on the machine.
    readRuns: () => readFileSync(log, 'utf8').trim().replaceAll(homedir(), '~').split('\n'),
  };
}

async function check(runtimeId: string, script: string) {
  const { program, readRuns } = makeProgram(script);
  // Success gives the version and failure the error code, both as plain strings, so that one table
  // can expect either.
  const outcome = await checkAgentProgram(findAgentRuntime(runtimeId)!, program).then(
    ({ version: found }) => found,
    (error: { readonly code: string }) => error.code,
  );
  return { outcome, runs: readRuns() };
}

async function inspect(runtimeId: string, program: Parameters<typeof checkAgentProgram>[1]) {
  const { signal } = new AbortController();
  const told = await inspectAgentProgram(findAgentRuntime(runtimeId)!, Promise.resolve(program), signal);
  // A failure code goes first. Without one, `unknown` says that the account check did not confirm
  // that the program is ready.
  return [told.version, told.failureCode ?? (told.isReady ? 'ready' : 'unknown')];
}

/**
 * After the version the script leaves with code 0. Other questions fall through to `others`; where
 * that is empty, the failed comparison leaves code 1 and no output.
 */
const version = (text: string, others = '') => `[ "$1" = --version ] && echo '${text}' && exit\n${others}`;

// Versions are compared number by number, so 0.144.10 passes where 0.144.0 is too old. The exit
// code is looked at before the text: `2.1.0` with code 1 is a broken program. Of
// `2026.09.18-9a7762b` only the three numbers are kept.
test.each([
  ['codex', version('codex-cli 0.144.10'), '0.144.10'],
  ['codex', version('codex-cli 0.144.0'), 'RUNTIME_VERSION_UNSUPPORTED'],
  ['claude', version('pong'), 'RUNTIME_VERSION_UNVERIFIED'],
  ['claude', 'echo 2.1.0; exit 1', 'PROGRAM_BROKEN'],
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
  // Only the runs count here: the script has no answer to `acp --check`, and the outcome is not
  // looked at.
  expect((await check('hermes', version('0.16.0'))).runs).toEqual(['~ --version', '~ acp --check']);
});

/**
 * The help lists `auth`, which is how the runtime learns that it may ask for the account. Other
 * questions but the version get the JSON.
 */
const claude = (method: string) =>
  version('2.1.41', `[ "$1" = --help ] && echo '  auth   Accounts' || echo '{"authMethod": "${method}"}'`);

// `yes` prints without end, so even the version question fails and the version stays null.
test.each([
  ['codex', version('codex-cli 0.144.0'), '0.144.0', 'RUNTIME_VERSION_UNSUPPORTED'],
  ['codex', version('codex-cli 0.150.1', 'echo "Logged in using ChatGPT"'), '0.150.1', 'ready'],
  [
    'codex',
    version('codex-cli 0.150.1', 'echo "Not logged in"; exit 1'),
    '0.150.1',
    'AUTHENTICATION_REQUIRED',
  ],
  ['claude', claude('api_key'), '2.1.41', 'ready'],
  ['claude', claude('claude.ai'), '2.1.41', 'KEY_REQUIRED'],
  ['claude', claude('oauth_token'), '2.1.41', 'unknown'],
  ['cursor', version('2026.09.18', 'echo "Logged in as a@b"'), '2026.09.18', 'ready'],
  ['cursor', version('2026.09.18', 'kill -9 $$'), '2026.09.18', 'unknown'],
  ['opencode-native', 'yes', null, 'RUNTIME_DISCOVERY_FAILED'],
])('of %s, which does %j, people read %j and %s', async (runtimeId, script, ...expected) => {
  expect(await inspect(runtimeId, makeProgram(script).program)).toEqual(expected);
});

test('Codex with another provider needs no account', async () => {
  // The same `Not logged in` means AUTHENTICATION_REQUIRED in the table above. With a provider
  // named in the configuration under HOME it is no failure, and the program is only not known to
  // be ready.
  const { program } = makeProgram(version('0.150.1', 'echo "Not logged in"; exit 1'));
  mkdirSync(path.join(program.environment.HOME, '.codex'));
  writeFileSync(path.join(program.environment.HOME, '.codex/config.toml'), 'model_provider = "local"\n');
  expect(await inspect('codex', program)).toEqual(['0.150.1', 'unknown']);
});

test('a Claude Code that does not know the question is never asked: it would go to the model', async () => {
  const { program, readRuns } = makeProgram(version('2.1.30', 'echo "  mcp   Servers"'));
  expect(await inspect('claude', program)).toEqual(['2.1.30', 'unknown']);
  expect(readRuns()).toEqual(['~ --version', '~ --help']);
});

/** The real program may take as long as it likes. */
async function askReal(
  runtimeId: string,
  { executablePath, argsPrefix = [], environment }: AgentProgram,
  variables = {},
) {
  const { probeEnvironment, checkAccount } = findAgentRuntime(runtimeId)!;
  const options = { timeoutMs: 60_000, maxOutputBytes: 1_000_000 };
  // Later values win, so `variables` can put another HOME in the place of the program's own.
  const all = { ...environment, ...probeEnvironment, ...variables };
  // Goes straight to the runtime's account check, past the version check and the app's own limits
  // of 20 seconds and 64 KiB for an answer.
  return checkAccount!(async (args) => {
    const asked = runProgram(executablePath, [...argsPrefix, ...args], { ...options, environment: all });
    const { code, stdout, stderr } = await asked;
    return { code, text: `${stdout}\n${stderr}` };
  }, all).catch(({ code }) => code);
}

test('the real Pi tells whether it has a model', async () => {
  const { program } = await preparePi(() => ({}));
  expect(await askReal('pi', program)).toBe(true);
  expect(await askReal('pi', program, { HOME: makeTestFolder() })).toBe('RUNTIME_SETUP_REQUIRED');
});

test.skipIf(!claudeProgram)('the real Claude Code tells whether it has a key', async () => {
  const program = foundProgram(claudeProgram!, { HOME: makeTestFolder() });
  expect(await askReal('claude', program, { ANTHROPIC_API_KEY: 'none' })).toBe(true);
  expect(await askReal('claude', program)).toBe('KEY_REQUIRED');
});

test.skipIf(!codexProgram)('the real Codex tells whether somebody is signed in', async () => {
  // An empty HOME keeps the account of whoever runs the tests out of the result.
  const program = foundProgram(codexProgram!, { HOME: makeTestFolder() });
  expect(await askReal('codex', program)).toBe('AUTHENTICATION_REQUIRED');
});
