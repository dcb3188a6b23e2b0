import path from 'node:path';
import type { LocalAgentInstallationId } from '#shared/agents/installed/installation-ids.ts';
import type { Environment } from '../../programs/process-invocation.ts';

/** How the program of an agent is found on a computer. */
export interface LocalAgentInstallation {
  readonly displayName: string;
  readonly executableNames: readonly string[];
  /** False where other programs have the same name, so that only known places count. */
  readonly searchPath: boolean;
  /** Where the installers of its maker put it, or where the user says it is. */
  candidatePaths(place: SearchPlace): readonly ExecutableCandidate[];
  /** What a file must show when its name alone proves nothing. */
  readonly evidence?: IdentityEvidence;
}

export interface SearchPlace {
  readonly env: Environment;
  readonly homedir: string;
  readonly platform: string;
}

export interface ExecutableCandidate {
  readonly path: string;
  /** What the user has named is never replaced by another program. */
  readonly source: 'environment-override' | 'product-fallback';
}

/** One of these is enough; all are in lower case. */
export interface IdentityEvidence {
  readonly names: readonly string[];
  /** In the name of the package that the file belongs to. */
  readonly packageNames: readonly string[];
  /** In the path of the file, links resolved. */
  readonly pathFragments: readonly string[];
  /** In its first bytes. */
  readonly fileMarkers: readonly string[];
}

export const LOCAL_AGENT_INSTALLATIONS: Readonly<Record<LocalAgentInstallationId, LocalAgentInstallation>> = {
  codex: {
    displayName: 'Codex',
    executableNames: ['codex'],
    searchPath: true,
    candidatePaths: ({ env, homedir, platform }) => [
      ...override(env['CODEX_PATH']),
      ...installed(platform, env['CODEX_INSTALL_DIR'], 'codex'),
      ...(platform === 'win32'
        ? installed(platform, env['LOCALAPPDATA'], 'Programs', 'OpenAI', 'Codex', 'bin', 'codex')
        : []),
      ...installed(platform, homedir, '.local', 'bin', 'codex'),
      ...managed(homedir, platform, 'codex', 'codex'),
    ],
  },
  claude: {
    displayName: 'Claude Code',
    executableNames: ['claude'],
    searchPath: true,
    candidatePaths: ({ env, homedir, platform }) => [
      ...override(env['CLAUDE_CODE_PATH']),
      ...installed(platform, homedir, '.local', 'bin', 'claude'),
      ...installed(platform, homedir, '.claude', 'local', 'claude'),
    ],
  },
  cursor: {
    displayName: 'Cursor Agent',
    // The editor's own command, "cursor", is left alone: without the agent it would download and install it.
    executableNames: ['cursor-agent', 'agent'],
    searchPath: true,
    candidatePaths: ({ homedir, platform }) =>
      platform === 'win32'
        ? []
        : [
            ...installed(platform, homedir, '.local', 'bin', 'cursor-agent'),
            ...installed(platform, homedir, '.local', 'bin', 'agent'),
            ...managed(homedir, platform, 'cursor', 'cursor-agent'),
          ],
    evidence: {
      names: ['agent'],
      packageNames: [],
      pathFragments: ['cursor-agent', '/cursor/'],
      fileMarkers: ['cursor-agent', 'cursor_invoked_as'],
    },
  },
  opencode: {
    displayName: 'OpenCode',
    executableNames: ['opencode'],
    searchPath: true,
    candidatePaths: ({ homedir, platform }) => installed(platform, homedir, '.opencode', 'bin', 'opencode'),
  },
  pi: {
    displayName: 'Pi Agent',
    executableNames: ['pi'],
    searchPath: true,
    candidatePaths: ({ env, homedir, platform }) => [
      ...installed(platform, env['PI_CODING_AGENT_DIR'], 'bin', 'pi'),
      ...installed(platform, env['PI_MANAGED_INSTALL_ROOT'], '..', 'bin', 'pi'),
      ...installed(platform, homedir, '.pi', 'agent', 'bin', 'pi'),
      ...installed(platform, homedir, '.local', 'bin', 'pi'),
    ],
    evidence: {
      names: ['pi'],
      packageNames: ['@earendil-works/pi-coding-agent', '@mariozechner/pi-coding-agent'],
      pathFragments: ['/pi-coding-agent/', '/.pi/agent/bin/'],
      fileMarkers: ['pi_coding_agent', 'pi-coding-agent'],
    },
  },
  'workbuddy-china': workBuddy('WorkBuddy (China)', 'WorkBuddy.app', 'WORKBUDDY_CHINA_CODE_PATH', 'internal'),
  'workbuddy-international': workBuddy(
    'WorkBuddy (International)',
    'WorkBuddy AI.app',
    'WORKBUDDY_INTERNATIONAL_CODE_PATH',
    'public',
  ),
  hermes: {
    displayName: 'Hermes Agent',
    executableNames: ['hermes'],
    searchPath: true,
    candidatePaths: ({ homedir, platform }) => installed(platform, homedir, '.hermes', 'bin', 'hermes'),
    // A script engine and a relayer have the same name.
    evidence: {
      names: ['hermes'],
      packageNames: ['hermes-agent'],
      pathFragments: ['/.hermes/', '/hermes-agent/'],
      fileMarkers: ['hermes_cli', 'hermes-agent'],
    },
  },
};

/** Its program has one name in two editions, so only the place inside each application tells them apart. */
function workBuddy(
  displayName: string,
  app: string,
  variable: string,
  edition: string,
): LocalAgentInstallation {
  return {
    displayName,
    executableNames: ['codebuddy'],
    searchPath: false,
    candidatePaths({ env, homedir, platform }) {
      const isMeant = env['CODEBUDDY_INTERNET_ENVIRONMENT']?.trim().toLowerCase() === edition;
      const inApplication = [app, 'Contents', 'Resources', 'app.asar.unpacked', 'cli', 'bin', 'codebuddy'];
      return [
        ...override(env[variable]),
        ...override(isMeant ? env['CODEBUDDY_CODE_PATH'] : undefined),
        ...(platform === 'darwin'
          ? ['/', homedir].flatMap((root) => installed(platform, root, 'Applications', ...inApplication))
          : []),
      ];
    },
  };
}

function override(file: string | undefined): readonly ExecutableCandidate[] {
  return file ? [{ path: file, source: 'environment-override' }] : [];
}

function installed(platform: string, root: string | undefined, ...names: readonly string[]) {
  if (!root) return [];
  const isWindows = platform === 'win32';
  const file = (isWindows ? path.win32 : path.posix).join(root, ...names);
  return [{ path: isWindows ? `${file}.exe` : file, source: 'product-fallback' as const }];
}

/** Where the application puts an agent that it installs itself: a folder for each version, and a link to the current one. */
export function managedAgentFolder(homedir: string, agentId: LocalAgentInstallationId): string {
  return path.join(homedir, '.marrovek', 'agent-runtimes', agentId);
}

function managed(homedir: string, platform: string, agentId: LocalAgentInstallationId, entry: string) {
  return platform === 'darwin'
    ? installed(platform, managedAgentFolder(homedir, agentId), 'current', entry)
    : [];
}
