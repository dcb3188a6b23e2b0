import path from 'node:path';
import { resolveDefaultDesktopShell } from '#local-api/programs/command-environment.ts';
import { quoteWindowsBatchArgument, type Environment } from '#local-api/programs/process-invocation.ts';
import { quotePosixShellArgument } from '#shared/quote-posix-shell-argument.ts';
import type { TerminalAgentLaunch } from '#shared/terminals/terminal-agent-launch.ts';

/** How a shell is started. An agent is its first command, so that the user is at a prompt when the agent ends. */
export interface ShellLaunch {
  readonly file: string;
  readonly args: readonly string[];
  /** Before the terminal's own variables come in. */
  readonly environment: Environment;
  /** The shell reads the user's start-up files. */
  readonly loginShell: boolean;
  /** What is typed into it first. */
  readonly input: string | null;
}

interface System {
  readonly platform?: string;
  readonly environment?: Environment;
}

/** Wipes away the command that starts an agent, since nobody has typed it. */
export const AGENT_STARTS = '\x1b[H\x1b[J\x1b[3J';

export function createTerminalShellHost(
  agent: TerminalAgentLaunch | null,
  { platform = process.platform, environment: inherited = process.env }: System = {},
): ShellLaunch {
  const own = agent?.environment ?? inherited;
  const file = resolveDefaultDesktopShell({ platform, environment: own });
  const name = (platform === 'win32' ? path.win32 : path.posix).basename(file).toLowerCase();
  if (agent) {
    const input = `${serializeTerminalAgentCommand(agent, file, name, platform)}\r`;
    // The shell that follows the agent would ask about an update of itself.
    const environment = name === 'zsh' ? { ...own, DISABLE_AUTO_UPDATE: 'true' } : own;
    return { file, args: agentArguments(name, platform), environment, loginShell: false, input };
  }
  const loginShell = platform !== 'win32' && (name === 'bash' || name === 'zsh');
  return { file, args: loginShell ? ['-l'] : [], environment: own, loginShell, input: null };
}

/**
 * The agent has the variables that the user's start-up files have set. Read again they could change the search path,
 * and a script that asks something would take the agent's command for the answer.
 */
function agentArguments(name: string, platform: string): readonly string[] {
  if (platform === 'win32') return isPowerShell(name) ? ['-NoProfile'] : ['/d', '/v:off'];
  switch (name) {
    case 'bash':
      return ['--noprofile', '--norc', '-i'];
    case 'zsh':
      return ['-f', '-i'];
    case 'fish':
      return ['--no-config', '-i'];
    default:
      return ['-i'];
  }
}

/**
 * Before each prompt the shell looks whether the agent is only suspended, or anything else still runs. If not, it makes
 * way for one with the user's own set-up. That holds however the agent ends, also by Ctrl+C.
 */
function serializeTerminalAgentCommand(
  agent: TerminalAgentLaunch,
  file: string,
  name: string,
  platform: string,
): string {
  const words = [agent.executablePath, ...agent.args];
  if (platform === 'win32') return serializeWindowsCommand(words, name);
  const command = words.map(quotePosixShellArgument).join(' ');
  // One that was killed leaves a title that says it is at work.
  const start = String.raw`printf '\033[H\033[J\033[3J'; ${command}; printf '\033]2;\007'`;
  const makeWay = `exec ${quotePosixShellArgument(file)} -l`;
  switch (name) {
    case 'bash':
      return `make_way() { [ -n "$(jobs -r; jobs -s)" ] || ${makeWay}; }; PROMPT_COMMAND=make_way; ${start}`;
    case 'zsh':
      return `precmd() { [ -n "$(jobs)" ] || ${makeWay}; }; ${start}`;
    case 'fish':
      return `function make_way --on-event fish_prompt; jobs -q; or ${makeWay}; end; ${start}`;
    default:
      return start;
  }
}

function serializeWindowsCommand(words: readonly string[], shell: string): string {
  // The command processor reads a batch file's arguments once more, whichever shell runs it.
  const isBatch = /\.(cmd|bat)$/i.test(words[0]!);
  const batch = isBatch ? words.map(quoteWindowsBatchArgument) : null;
  if (isPowerShell(shell)) return `& ${words.map(quotePowerShellArgument).join(' ')}`;
  return (batch ?? words.map(quoteWindowsCommandArgument)).join(' ');
}

/** PowerShell takes any of the typographic single quotes for a plain one. */
function quotePowerShellArgument(word: string): string {
  return `'${word.replaceAll(/['‘’‚‛]/g, '$&$&')}'`;
}

/** Backslashes count only before a quote: there, and at the end, each one is doubled. */
function quoteWindowsCommandArgument(word: string): string {
  return `"${word.replaceAll(/(\\*)"/g, String.raw`$1$1\"`).replace(/\\+$/, '$&$&')}"`;
}

function isPowerShell(name: string): boolean {
  return name === 'powershell.exe' || name === 'pwsh.exe';
}
