import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { onTestFinished } from 'vitest';
import { makeTestFolder } from '../test-folder.ts';
import type { AgentProgram } from './runtimes/agent-runtime.ts';
import { foundProgram } from './test-conversation.ts';
import { startModelServer } from './test-model-server.ts';

const PI = fileURLToPath(import.meta.resolve('@earendil-works/pi-coding-agent')).replace(
  /dist[\\/]index\.js$/,
  'dist/bundle/cli.js',
);

/** The real Pi, set up in this home folder with a model on this machine. */
export async function setUpPi(home: string, answer: Parameters<typeof startModelServer>[0]) {
  const server = await startModelServer(answer);
  const provider = {
    baseUrl: server.baseUrl,
    api: 'openai-completions',
    apiKey: 'none',
    models: [{ id: 'small' }],
  };
  mkdirSync(path.join(home, '.pi/agent'), { recursive: true });
  const settings = JSON.stringify({ providers: { local: provider } });
  writeFileSync(path.join(home, '.pi/agent/models.json'), settings);
  return { program: foundProgram(process.execPath, { HOME: home, PI_OFFLINE: '1' }, [PI]), server };
}

/** For tests, with an empty project. */
export async function preparePi(answer: Parameters<typeof startModelServer>[0]) {
  const { program, server } = await setUpPi(makeTestFolder(), answer);
  onTestFinished(() => server[Symbol.asyncDispose]());
  return { program, workspaceRoot: makeTestFolder(), requests: server.requests };
}

/** Puts this Pi where the user's shell finds it; its path. */
export function installPi({ executablePath, argsPrefix = [], environment }: AgentProgram): string {
  const command = [executablePath, ...argsPrefix].map((word) => `'${word}'`).join(' ');
  const folder = installPrograms(environment['HOME']!, { pi: `PI_OFFLINE=1 exec ${command} "$@"` });
  return path.join(folder, 'pi');
}

/** Puts these programs, by their names, into a folder where the shell of this home finds them. */
export function installPrograms(home: string, scripts: Readonly<Record<string, string>>): string {
  const folder = path.join(home, 'pi-coding-agent');
  mkdirSync(folder, { recursive: true });
  for (const [name, script] of Object.entries(scripts)) {
    writeFileSync(path.join(folder, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  }
  writeFileSync(path.join(home, '.bash_profile'), `export PATH="${folder}:$PATH"\n`);
  return folder;
}
