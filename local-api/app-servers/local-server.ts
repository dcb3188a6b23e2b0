import { createServer } from 'node:net';
import type { AppPreviewLaunch } from '#shared/previews/app-preview-manifest.ts';
import type { Environment } from '../programs/process-invocation.ts';
import { createProgramFamily } from '../programs/program-family.ts';
import { startProgram, type ProgramEnd } from '../programs/start-program.ts';
import { fillPort, listenForApp } from './app-address.ts';

export type LocalServerLaunch = Extract<AppPreviewLaunch, { kind: 'local-server' }>;

export interface LocalServer {
  /** When it has ended, by itself or not. Fails when it could not be started. */
  readonly ended: Promise<ProgramEnd>;
  /** Ends it with all that it has started; completes when nothing of it is left. */
  end(): Promise<void>;
}

export interface LocalServerSetup {
  readonly launch: Pick<LocalServerLaunch, 'command' | 'env'>;
  readonly rootPath: string;
  readonly folder: string;
  readonly port: number;
  /** Of which the server gets what programs commonly need, but no secrets. */
  readonly environment: Environment;
  /** Runs the command "node", which need not be installed. */
  readonly scriptRuntime: { readonly program: string; readonly variable: string | null };
  readonly onOutput: (text: string) => void;
}

/** Between the request to end and the end by force. */
const MERCY_MS = 1_400;

const SAFE_INHERITED_ENVIRONMENT: ReadonlySet<string> = new Set(
  `PATH HOME USER LOGNAME SHELL LANG LANGUAGE TMPDIR TMP TEMP TERM TERM_PROGRAM COLORTERM FORCE_COLOR
  XDG_CONFIG_HOME XDG_CACHE_HOME XDG_DATA_HOME XDG_STATE_HOME NVM_DIR NVM_BIN VOLTA_HOME PNPM_HOME BUN_INSTALL
  ASDF_DIR ASDF_DATA_DIR HERMES_HOME SSL_CERT_FILE SSL_CERT_DIR NODE_EXTRA_CA_CERTS SYSTEMROOT WINDIR COMSPEC PATHEXT
  USERPROFILE APPDATA LOCALAPPDATA`.split(/\s+/),
);

/** For the app with this host. Nobody holds it until the server does. */
export async function allocatePort(host: string): Promise<number> {
  const probe = createServer();
  const port = await listenForApp(probe, host);
  await new Promise((resolve) => probe.close(resolve));
  return port;
}

export function startLocalServer(setup: LocalServerSetup): LocalServer {
  const { command, folder, onOutput, scriptRuntime } = { ...setup, ...setup.launch };
  const [file = '', ...args] = command.map((part) => fillPort(part, setup.port));
  const family = createProgramFamily();
  const isScript = file === 'node';
  const program = startProgram(isScript ? scriptRuntime.program : withExtension(file), args, {
    folder,
    environment: {
      ...buildEnvironment(setup),
      ...(isScript && scriptRuntime.variable !== null && { [scriptRuntime.variable]: '1' }),
      ...family.environment,
    },
    mercyMs: MERCY_MS,
    isGuarded: true,
  });
  program.stdin.end();
  for (const stream of [program.stdout, program.stderr]) stream.setEncoding('utf8').on('data', onOutput);

  let leaving: Promise<void> | undefined;
  async function leave(): Promise<void> {
    program.end();
    await program.ended.catch(() => {}); // it has never started
    await family.end();
  }
  return Object.freeze({ ended: program.ended, end: () => (leaving ??= leave()) });
}

/** On Windows these are batch files, and are not found without their extension. */
function withExtension(file: string): string {
  return process.platform === 'win32' && /^(?:np[mx]|pnpm|yarn)$/i.test(file) ? `${file}.cmd` : file;
}

function buildEnvironment({
  launch,
  rootPath,
  port,
  environment,
}: Pick<LocalServerSetup, 'launch' | 'rootPath' | 'port' | 'environment'>): Environment {
  const isSafe = (name: string) => SAFE_INHERITED_ENVIRONMENT.has(name) || name.startsWith('LC_');
  const inherited = Object.entries(environment).filter(([name]) => isSafe(name.toUpperCase()));
  const own = Object.entries(launch.env).map(([name, value]) => [name, fillPort(value, port)]);
  return {
    ...Object.fromEntries(inherited),
    ...Object.fromEntries(own),
    HOST: '127.0.0.1',
    PORT: String(port),
    BROWSER: 'none',
    MARROVEK_APP_PREVIEW: '1',
    MARROVEK_WORKSPACE_ROOT: rootPath,
  };
}
