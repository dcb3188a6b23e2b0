import path from 'node:path';
import type { Environment } from '#local-api/programs/process-invocation.ts';
import type { TerminalDefaultColors } from '#shared/terminals/terminal-records.ts';

interface EnvironmentOptions {
  readonly appVersion: string;
  readonly defaultColors: TerminalDefaultColors | null;
  /** The shell reads its start-up files, which set up anew what the application has inherited from another shell. */
  readonly freshLoginShell: boolean;
}

/** What the application has from the terminal or the script that started it, and what says nothing about a new one. */
const INHERITED =
  /^(MARROVEK_AGENT_ACTIVITY_.*|NO_COLOR|COLORFGBG|TMUX|TMUX_PANE|STY|WINDOW|WINDOWID|TERMCAP|COLUMNS|LINES|INIT_CWD|PREFIX|NPM_(COMMAND|EXECPATH|NODE_EXECPATH|CONFIG_PREFIX|LIFECYCLE_.*|PACKAGE_.*))$/;
const CONDA_PREFIX = /^CONDA_PREFIX(_\d+)?$/;
const CONDA_ACTIVATION =
  /^(CONDA_(PREFIX(_\d+)?|SHLVL|DEFAULT_ENV|PROMPT_MODIFIER|PATH_BACKUP|PS1_BACKUP|STACKED_\d+)|__CONDA_SHLVL_\d+_.*)$/;

export function buildTerminalEnvironment(
  source: Environment,
  { appVersion, defaultColors, freshLoginShell }: EnvironmentOptions,
): Record<string, string> {
  const isDropped = (name: string) =>
    INHERITED.test(name) || (freshLoginShell && CONDA_ACTIVATION.test(name));
  const variables = Object.entries(source).filter(
    (entry): entry is [string, string] => entry[1] !== undefined,
  );
  const environment = Object.fromEntries(variables.filter(([name]) => !isDropped(name.toUpperCase())));
  const condaFolders = variables
    .filter(([name, value]) => CONDA_PREFIX.test(name.toUpperCase()) && value !== '')
    .map(([, prefix]) => path.join(prefix, 'bin'));
  if (freshLoginShell && environment['PATH'] !== undefined && condaFolders.length > 0) {
    const folders = environment['PATH'].split(path.delimiter);
    environment['PATH'] = folders
      .filter((folder) => !condaFolders.includes(folder.replace(/\/+$/, '')))
      .join(path.delimiter);
  }
  return {
    ...environment,
    TERM: 'xterm-256color',
    COLORTERM: 'truecolor',
    CLICOLOR: environment['CLICOLOR'] || '1',
    TERM_PROGRAM: 'MarroVek',
    TERM_PROGRAM_VERSION: appVersion,
    MARROVEK_TERMINAL: '1',
    ...(defaultColors && { COLORFGBG: terminalColorFgBg(defaultColors) }),
  };
}

/** Tells programs that do not ask whether the background is dark: light on black, or black on light. */
function terminalColorFgBg({ background }: TerminalDefaultColors): string {
  const [red, green, blue] = background.map((channel) => {
    const share = channel / 255;
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  }) as [number, number, number];
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue < 0.5 ? '15;0' : '0;15';
}
