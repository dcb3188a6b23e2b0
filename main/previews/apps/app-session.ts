import { randomUUID } from 'node:crypto';
import { existsSync, watch } from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { stripVTControlCharacters } from 'node:util';
import { appHostOf, buildHealthUrl, buildLocalUrl, withHost } from '#local-api/app-servers/app-address.ts';
import {
  allocatePort,
  startLocalServer,
  type LocalServerLaunch,
  type LocalServerSetup,
} from '#local-api/app-servers/local-server.ts';
import { startStaticFileServer } from '#local-api/app-servers/static-file-server.ts';
import { answersToHost, waitForHealth } from '#local-api/app-servers/wait-for-health.ts';
import type { ProgramEnd } from '#local-api/programs/start-program.ts';
import type { Environment } from '#local-api/programs/process-invocation.ts';
import { describeError } from '#shared/describe-error.ts';
import type { AppPreviewResult } from '#shared/previews/app-preview-result.ts';
import { findAppFolder, findAppPage, type AppContext } from './app-context.ts';
import { formatCommand } from './app-trust.ts';

/** One run of an app, from its start to its end. It never starts again. */
export interface AppSession {
  readonly context: AppContext;
  /** The pages that show it. */
  readonly owners: Set<number>;
  result(): AppPreviewResult;
  /** The address for other browsers; null until it is known. */
  address(): string | null;
  /** Completes when the app can be shown. */
  start(): Promise<void>;
  /** Also ends a start. Completes when nothing of the app runs any more. */
  stop(reason: StopReason): Promise<void>;
}
type StopReason = 'stop' | 'restart' | 'app removed' | 'window closed' | 'workspace removed' | 'quit';

export interface AppSessionSetup {
  readonly context: AppContext;
  readonly owner: number;
  readonly generation: number;
  readonly scriptRuntime: LocalServerSetup['scriptRuntime'];
  readEnvironment(): Promise<Environment>;
  readonly onChange: (session: AppSession) => void;
}

type State = Pick<AppPreviewResult, 'status' | 'message' | 'url' | 'port' | 'reason' | 'exitCode'>;

/** Some programs remove a file before they write it anew. */
const REPLACING_MS = 1_000;
const LOG_LIMIT = 60_000; // UTF-16 code units

export function createAppSession(setup: AppSessionSetup): AppSession {
  const { context, generation, onChange } = setup;
  const { rootPath, appPath, manifest, launch, cwd } = context;
  const host = appHostOf(rootPath, appPath);
  const runtimeId = `app-runtime-${randomUUID()}`;
  const ending = new AbortController();
  let state: State = {
    status: 'starting',
    message: null,
    url: null,
    port: null,
    reason: null,
    exitCode: null,
  };
  let address: string | null = null;
  let logs = '';
  let sequence = 0;
  let server: { end(): Promise<void> } | null = null;

  function change(changes: Partial<State> = {}): void {
    state = { ...state, ...changes };
    sequence += 1;
    onChange(session);
  }

  function append(text: string): void {
    logs = (logs + text).slice(-LOG_LIMIT);
  }
  const tell = (line: string) => append(`[marrovek] ${line}\n`);

  async function start(): Promise<void> {
    change();
    followFile();
    try {
      const url = await bringUp();
      ending.signal.throwIfAborted();
      tell(`${launch.kind === 'existing-url' ? 'Connected' : 'Ready'}: ${address}`);
      change({ status: 'running', url });
    } catch (error) {
      const message = describeError(error);
      if (state.status === 'starting') {
        state = { ...state, status: 'error', message, reason: classifyRuntimeFailure(message) };
        tell(message);
      }
      ending.abort(error);
      await endServer('start failed');
      change();
      throw error;
    }
  }

  /** Answers the address for the window, which differs from the one for everybody else. */
  async function bringUp(): Promise<string> {
    if (launch.kind === 'local-server') return startServer(launch);
    if (launch.kind === 'existing-url') {
      address = launch.url;
      const own = isOfThisMachine(address) ? withHost(address, host) : null;
      return own !== null && (await answersToHost(address, host)) ? own : address;
    }
    const { port, close } = await startStaticFileServer(await findAppPage(context, launch.path), host);
    server = { end: close };
    address = `http://127.0.0.1:${port}/`;
    state = { ...state, port };
    tell(`Serving ${launch.path}`);
    return withHost(address, host) ?? address;
  }

  async function startServer({ command, env, url, health }: LocalServerLaunch): Promise<string> {
    const folder = await findAppFolder(context);
    const environment = await setup.readEnvironment();
    const port = await allocatePort(host);
    const local = buildLocalUrl(url, port);
    const healthUrl = health.path === '/' ? local : buildHealthUrl(local, health.path); // what will be shown
    ending.signal.throwIfAborted();

    address = local;
    tell(`Starting ${manifest.name}`);
    tell(formatCommand(command));
    tell(folder);
    const { scriptRuntime } = setup;
    const started = startLocalServer({
      launch: { command, env },
      rootPath,
      folder,
      port,
      environment,
      scriptRuntime,
      onOutput: append,
    });
    server = started;
    started.ended.then(noteEnd, noteFailure);
    change({ port, url: local });
    const { expectStatus } = health;
    const isKnown = await waitForHealth({ url: healthUrl, expectStatus, host }, ending.signal);
    return (isKnown ? withHost(local, host) : null) ?? local;
  }

  function noteEnd({ code, signal }: ProgramEnd): void {
    if (ending.signal.aborted) return;
    const message = `Process exited${code === null ? '' : ` with code ${code}`}${signal ? ` (${signal})` : ''}.`;
    const isGood = code === 0;
    tell(message);
    noteLoss({
      status: isGood ? 'stopped' : 'error',
      message,
      reason: isGood ? null : 'process-exit',
      exitCode: code,
    });
  }

  function noteFailure(error: unknown): void {
    if (ending.signal.aborted) return;
    const message = describeError(error);
    const isMissing = (error as NodeJS.ErrnoException).code === 'ENOENT';
    tell(`Process error: ${message}`);
    noteLoss({ status: 'error', message, reason: isMissing ? 'preflight' : 'process-exit' });
  }

  function noteLoss(changes: Partial<State> & { readonly message: string }): void {
    change(changes);
    ending.abort(new Error(changes.message));
    void server?.end(); // what it has left behind
  }

  /** Nobody could find an app again whose file has gone, or has another name. */
  function followFile(): void {
    const file = path.join(rootPath, appPath);
    const folder = path.dirname(file);
    const names = [file, folder].map((each) => path.basename(each));
    async function stopWithoutFile(): Promise<void> {
      await delay(REPLACING_MS, undefined, { ref: false });
      if (!ending.signal.aborted && !existsSync(file)) await stop('app removed');
    }
    try {
      watch(folder, { persistent: false, signal: ending.signal }, (event, name) => {
        if (event === 'rename' && names.includes(String(name))) void stopWithoutFile();
      }).on('error', () => {});
    } catch {
      // The system follows no more folders: the app ends with its window.
    }
  }

  async function endServer(reason: string): Promise<void> {
    if (server === null) return;
    if (state.exitCode === null) tell(`Stopping app preview (${reason}).`);
    await server.end();
  }

  async function stop(reason: StopReason): Promise<void> {
    const message = `Stopped: ${reason}`;
    state = { ...state, status: 'stopped', message };
    ending.abort(new Error(message));
    await endServer(reason);
    change();
  }

  const session: AppSession = Object.freeze({
    context,
    owners: new Set([setup.owner]),
    address: () => address,
    start,
    stop,
    result: () => ({
      runtimeId,
      appId: context.appId,
      name: manifest.name,
      path: appPath,
      command: launch.kind === 'local-server' ? launch.command : null,
      cwd: cwd || (launch.kind === 'local-server' ? '.' : null),
      ...state,
      logs: stripVTControlCharacters(logs), // programs colour what they say
      generation,
      sequence,
    }),
  });
  return session;
}

function isOfThisMachine(address: string): boolean {
  return ['127.0.0.1', 'localhost', '[::1]'].includes(new URL(address).hostname);
}

function classifyRuntimeFailure(message: string): NonNullable<AppPreviewResult['reason']> {
  const text = message.toLowerCase();
  if (text.includes('cancel')) return 'cancelled';
  if (/health|become ready/.test(text)) return 'health-timeout';
  if (/exited|process/.test(text)) return 'process-exit';
  return /could not be found|must point|package/.test(text) ? 'preflight' : 'unknown';
}
