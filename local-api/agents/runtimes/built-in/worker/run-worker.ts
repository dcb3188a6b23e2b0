/*
 * Runs the agent's process from its arguments and environment: it tells its version, verifies a
 * model, or serves a session over the SDK's RPC mode. The order matters: the connection is read
 * first, then the transport is set, then `fetch` is replaced, and only then is a session opened.
 * In read-only mode no connection is read, and each `fetch` is refused.
 */
import { connectionError } from '#shared/agents/models/connection-error.ts';
import type { ModelConnectionConfiguration } from '#shared/agents/models/model-lease.ts';
import { READ_ONLY_VARIABLE, secretOf } from '../worker-wire.ts';
import { sdk } from './agent-sdk.ts';
import { endBackgroundCommandsAtExit } from './background-commands.ts';
import { readModelConfiguration } from './model-configuration.ts';
import { createModelFetch } from './model-fetch.ts';
import { openModelTransport } from './model-transport.ts';
import { createConnectionModelRuntime, createMemoryModelRuntime } from './model-runtime.ts';
import { openAgentSession } from './session.ts';
import { verifyConnectionModel } from './verify-model.ts';

/** The program of the built-in agent: one project, one connection, and nothing else that it could reach. */
export async function runMarroVekAgentWorker(args: readonly string[]): Promise<void> {
  // Comes before the connection is read, so it works without one.
  if (args.includes('--version')) return say(sdk.VERSION);

  const isReadOnly = process.env[READ_ONLY_VARIABLE] === '1';
  const configuration = isReadOnly ? null : await readModelConfiguration();
  // Has to come before `createModelFetch`, which wraps whatever `globalThis.fetch` is at that
  // moment; the other way round, `install()` would replace the wrapper and its checks.
  if (configuration) openModelTransport(configuration.baseUrl);
  if (configuration && args.includes('--verify-model')) {
    return say(JSON.stringify(await verifyConnectionModel(configuration)));
  }
  globalThis.fetch = configuration
    ? createModelFetch(configuration)
    : () => Promise.reject(connectionError('AUTHORITY_REQUIRED'));
  // Only commands started after this are noticed, so it precedes the session.
  endBackgroundCommandsAtExit();
  await sdk.runRpcMode(await openSession(configuration, args));
}

async function openSession(configuration: ModelConnectionConfiguration | null, args: readonly string[]) {
  const { PI_CODING_AGENT_DIR: agentDir, PI_CODING_AGENT_SESSION_DIR: sessionDir } = process.env;
  if (!agentDir || !sessionDir) throw new Error('Built-in Agent requires a managed profile.');
  // ["--session", "abc"] gives "abc". Without the flag `indexOf` is -1 and this is about the last
  // argument, which is why the flag is checked again below. A flag with nothing after it gives
  // undefined, and so a new conversation.
  const [, sessionId] = args.slice(args.indexOf('--session'));
  return openAgentSession({
    workspaceRoot: process.cwd(),
    agentDir,
    sessionDir,
    sessionId: args.includes('--session') ? sessionId : undefined,
    modelRuntime: await (configuration
      ? createConnectionModelRuntime(configuration)
      : createMemoryModelRuntime()),
    secret: configuration && secretOf(configuration),
    model: configuration && { provider: configuration.connectionId, id: configuration.selectedModelId },
  });
}

function say(line: string): void {
  process.stdout.write(`${line}\n`);
}
