import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { onTestFinished } from 'vitest';
import { makeTestFolder } from '../test-folder.ts';
import type { AgentRuntimeFinding } from './runtimes/runtime-manifest.ts';
import { startModelServer, type ModelAnswer, type ModelRequest } from './test-model-server.ts';

const program = fileURLToPath(import.meta.resolve('@earendil-works/pi-coding-agent')).replace(
  /dist[\\/]index\.js$/,
  'dist/bundle/cli.js',
);

/** For tests: the real Pi, set up with a model on this machine, and an empty project. */
export async function preparePi(answer: (request: ModelRequest, index: number) => ModelAnswer) {
  const home = makeTestFolder();
  const server = await startModelServer(answer);
  onTestFinished(() => server[Symbol.asyncDispose]());
  const provider = {
    baseUrl: server.baseUrl,
    api: 'openai-completions',
    apiKey: 'none',
    models: [{ id: 'small' }],
  };
  mkdirSync(path.join(home, '.pi/agent'), { recursive: true });
  const settings = JSON.stringify({ providers: { local: provider } });
  writeFileSync(path.join(home, '.pi/agent/models.json'), settings);
  const readiness: AgentRuntimeFinding = {
    provider: 'pi',
    status: 'ready',
    code: 'READY',
    version: '1.10.0',
    minimumVersion: null,
    message: '',
    executablePath: process.execPath,
    argsPrefix: [program],
    environment: { PATH: process.env['PATH'], HOME: home, PI_OFFLINE: '1' },
  };
  return { readiness, workspaceRoot: makeTestFolder(), requests: server.requests };
}
