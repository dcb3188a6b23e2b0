import { connect } from 'node:net';
import { AGENT_ACTIVITY_LIMITS } from '#shared/agent-activity/agent-activity.ts';
import { HOOK_VARIABLES, isProviderId, type HookFrame } from '#shared/agent-activity/hook-frame.ts';
import { projectAgentHookPayload } from './payload-projector.ts';

/*
 * Agents run this program before and after each use of a tool, with a record of it on the standard input. It tells the
 * application which files the tool names, when the agent runs in one of its terminals. The agent never hears of it:
 * whatever happens, this program says nothing and ends well.
 */

const { frameBytes } = AGENT_ACTIVITY_LIMITS;
/** After an edit the record has the whole file as it was before. */
const MAX_RECORD_BYTES = 32 * 1024 * 1024;
const SILENCE_MS = 200;

await report(process.env, process.argv).catch(() => {});
process.exit(0);

async function report(environment: NodeJS.ProcessEnv, programArguments: readonly string[]): Promise<void> {
  const [endpoint, token, terminalSessionId] = [
    environment[HOOK_VARIABLES.endpoint],
    environment[HOOK_VARIABLES.token],
    environment[HOOK_VARIABLES.terminal],
  ];
  const providerId = environment[HOOK_VARIABLES.provider] || findProvider(programArguments);
  if (!endpoint || !token || !terminalSessionId || !providerId) return;
  const payload = projectAgentHookPayload(JSON.parse(await readRecord()), process.cwd());
  if (!payload) return;
  const frame: HookFrame = { schemaVersion: 1, terminalSessionId, providerId, token, payload };
  const line = `${JSON.stringify(frame)}\n`;
  if (Buffer.byteLength(line) <= frameBytes) await send(endpoint, line);
}

function findProvider(programArguments: readonly string[]): string | null {
  const named = programArguments[programArguments.indexOf('--provider') + 1];
  return isProviderId(named) ? named : null;
}

async function readRecord(): Promise<string> {
  const parts: Buffer[] = [];
  let bytes = 0;
  for await (const part of process.stdin as AsyncIterable<Buffer>) {
    bytes += part.length;
    if (bytes > MAX_RECORD_BYTES) throw new Error('The record is too long.');
    parts.push(part);
  }
  return Buffer.concat(parts).toString();
}

function send(endpoint: string, line: string): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const socket = connect(endpoint);
  socket.setTimeout(SILENCE_MS, () => socket.destroy());
  socket.on('connect', () => socket.end(line, resolve));
  socket.on('error', reject);
  socket.on('close', () => resolve());
  return promise;
}
