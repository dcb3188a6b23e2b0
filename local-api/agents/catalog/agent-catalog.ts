/*
 * Holds a fixed table of agents, keyed by installation id, and answers from an entry what that
 * agent offers on a given platform. The table does no lookup on the computer itself. A caller
 * picks an entry and passes it to localAgentCapabilities with the platform's name, which must be
 * spelled as in the table.
 */
import type { LocalAgentInstallationId } from '#shared/agents/installed/installation-ids.ts';

/** What the application knows of an agent that people install themselves. A new agent is a new entry here. */
export interface LocalAgent {
  /** Under which conversations know it. */
  readonly runtimeId: string;
  /**
   * False means that no platform offers it in a terminal, even where the agent is supported.
   */
  readonly runsInTerminal: boolean;
  readonly publisher: string;
  /** The maker's own instructions. */
  readonly guideUrl: string;
  /**
   * Compared exactly with the name given, so "macos" would not match "darwin".
   */
  readonly platforms: readonly string[];
  /** The maker's application for macOS. */
  readonly companionBundleId?: string;
}

/**
 * One array shared by several entries; changing it in place would change them all.
 */
const EVERYWHERE = ['darwin', 'linux', 'win32'];

/**
 * The Record type demands an entry for each installation id, as LOCAL_AGENT_INSTALLATIONS does, so
 * a new id needs one in both. The key need not equal runtimeId: "opencode" has "opencode-native".
 */
export const LOCAL_AGENT_CATALOG: Readonly<Record<LocalAgentInstallationId, LocalAgent>> = {
  codex: {
    runtimeId: 'codex',
    runsInTerminal: true,
    publisher: 'OpenAI',
    guideUrl: 'https://developers.openai.com/codex/cli',
    platforms: EVERYWHERE,
    companionBundleId: 'com.openai.codex',
  },
  claude: {
    runtimeId: 'claude',
    runsInTerminal: true,
    publisher: 'Claude Code',
    guideUrl: 'https://code.claude.com/docs/en/setup',
    platforms: EVERYWHERE,
  },
  cursor: {
    runtimeId: 'cursor',
    runsInTerminal: true,
    publisher: 'Cursor',
    guideUrl: 'https://cursor.com/docs/cli/installation',
    platforms: ['darwin', 'linux'],
    companionBundleId: 'com.todesktop.230313mzl4w4u92',
  },
  opencode: {
    runtimeId: 'opencode-native',
    runsInTerminal: true,
    publisher: 'OpenCode',
    guideUrl: 'https://opencode.ai/docs',
    platforms: EVERYWHERE,
  },
  pi: {
    runtimeId: 'pi',
    runsInTerminal: true,
    publisher: 'Pi Agent',
    guideUrl: 'https://github.com/earendil-works/pi/tree/main/packages/coding-agent',
    platforms: EVERYWHERE,
  },
  'workbuddy-china': {
    runtimeId: 'workbuddy-china',
    runsInTerminal: false,
    publisher: 'WorkBuddy (China)',
    guideUrl: 'https://www.codebuddy.cn/docs/workbuddy/Overview',
    platforms: ['darwin'],
  },
  'workbuddy-international': {
    runtimeId: 'workbuddy-international',
    runsInTerminal: false,
    publisher: 'WorkBuddy (International)',
    guideUrl: 'https://www.workbuddy.ai/docs/workbuddy/Overview',
    platforms: ['darwin'],
  },
  hermes: {
    runtimeId: 'hermes',
    runsInTerminal: true,
    publisher: 'Hermes Agent',
    guideUrl: 'https://github.com/NousResearch/hermes-agent/tree/main/apps/desktop',
    platforms: ['darwin', 'linux'],
  },
};

/** Where this agent can be used on a computer of this kind. */
export function localAgentCapabilities(
  { runtimeId, runsInTerminal, platforms }: LocalAgent,
  platform: string,
): { readonly runtimeId: string | null; readonly terminal: boolean } {
  // An unsupported platform switches off both answers: cursor on "win32" gives null and false,
  // while workbuddy-china on "darwin" gives its runtimeId and false.
  const isSupported = platforms.includes(platform);
  return { runtimeId: isSupported ? runtimeId : null, terminal: isSupported && runsInTerminal };
}
