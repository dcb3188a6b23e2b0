import { findAgentRuntime } from '../runtimes/agent-runtimes.ts';
import type { LocalAgentInstallationId } from '#shared/agents/installed/installation-ids.ts';

/** What the application knows of an agent that people install themselves. A new agent is a new entry here. */
export interface LocalAgent {
  /** Null when conversations cannot use it. */
  readonly runtimeId: string | null;
  readonly runsInTerminal: boolean;
  readonly setup: {
    readonly strategy: 'external-cli' | 'app-bundled-runtime' | 'companion-managed-runtime';
    readonly publisher: string;
    /** The maker's own instructions. */
    readonly guideUrl: string;
    readonly platforms: readonly string[];
  };
  /** The maker's application for macOS. */
  readonly companionBundleId: string | null;
}

const ALL = ['darwin', 'linux', 'win32'];

export const LOCAL_AGENT_CATALOG: Readonly<Record<LocalAgentInstallationId, LocalAgent>> = {
  codex: commandLine('codex', 'OpenAI', 'https://developers.openai.com/codex/cli', ALL, 'com.openai.codex'),
  claude: commandLine('claude', 'Claude Code', 'https://code.claude.com/docs/en/setup', ALL),
  cursor: commandLine(
    'cursor',
    'Cursor',
    'https://cursor.com/docs/cli/installation',
    ['darwin', 'linux'],
    'com.todesktop.230313mzl4w4u92',
  ),
  opencode: commandLine('opencode-native', 'OpenCode', 'https://opencode.ai/docs', ALL),
  pi: commandLine(
    'pi',
    'Pi Agent',
    'https://github.com/earendil-works/pi/tree/main/packages/coding-agent',
    ALL,
  ),
  'workbuddy-china': insideApplication(
    'workbuddy-china',
    'WorkBuddy (China)',
    'https://www.codebuddy.cn/docs/workbuddy/Overview',
  ),
  'workbuddy-international': insideApplication(
    'workbuddy-international',
    'WorkBuddy (International)',
    'https://www.workbuddy.ai/docs/workbuddy/Overview',
  ),
  hermes: {
    runtimeId: 'hermes',
    runsInTerminal: true,
    setup: {
      strategy: 'companion-managed-runtime',
      publisher: 'Hermes Agent',
      guideUrl: 'https://github.com/NousResearch/hermes-agent/tree/main/apps/desktop',
      platforms: ['darwin', 'linux'],
    },
    companionBundleId: null,
  },
};

function commandLine(
  runtimeId: string,
  publisher: string,
  guideUrl: string,
  platforms: readonly string[],
  companionBundleId: string | null = null,
): LocalAgent {
  const setup = { strategy: 'external-cli', publisher, guideUrl, platforms } as const;
  return { runtimeId, runsInTerminal: true, setup, companionBundleId };
}

function insideApplication(runtimeId: string, publisher: string, guideUrl: string): LocalAgent {
  const setup = { strategy: 'app-bundled-runtime', publisher, guideUrl, platforms: ['darwin'] } as const;
  return { runtimeId, runsInTerminal: false, setup, companionBundleId: null };
}

/** Where this agent can be used on a computer of this kind. */
export function localAgentCapabilities(
  { runtimeId, runsInTerminal, setup }: LocalAgent,
  platform: string,
): { readonly runtimeId: string | null; readonly terminal: boolean } {
  const isSupported = setup.platforms.includes(platform);
  const isDriven = runtimeId !== null && findAgentRuntime(runtimeId) !== null;
  return { runtimeId: isSupported && isDriven ? runtimeId : null, terminal: isSupported && runsInTerminal };
}
