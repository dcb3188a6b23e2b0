import { runProgram } from './run-program.ts';

/**
 * The system's preferred languages as tags such as "de-AT", best first, never none. Linux keeps them in the
 * environment. Elsewhere a command tells them: an answer is what the last run of it said, and starts the next one.
 */
export function createSystemLanguages(): () => readonly string[] {
  const command = COMMANDS[process.platform];
  if (command === undefined) {
    return () => {
      const languages = readEnvironmentLanguages(process.env);
      return languages.length > 0 ? languages : usualLanguages();
    };
  }

  const [program, ...args] = command;
  let languages = usualLanguages();
  async function refresh(): Promise<void> {
    const { code, output } = await runProgram(program, args, { timeoutMs: 10_000 });
    const tags = unique((output.match(/[A-Za-z][\w-]*/g) ?? []).map(toTag));
    if (code === 0 && tags.length > 0) languages = tags;
  }
  const askAgain = () => void refresh().catch(() => {}); // without that command, what is known stays
  askAgain();
  return () => {
    askAgain();
    return languages;
  };
}

function usualLanguages(): readonly string[] {
  return Object.freeze([Intl.DateTimeFormat().resolvedOptions().locale]);
}

const COMMANDS: { readonly [platform: string]: readonly [program: string, ...args: string[]] } = {
  darwin: ['/usr/bin/defaults', 'read', '-g', 'AppleLanguages'],
  win32: [
    'powershell.exe',
    '-NoProfile',
    '-NonInteractive',
    '-Command',
    '(Get-WinUserLanguageList).LanguageTag',
  ],
};

function readEnvironmentLanguages(environment: NodeJS.ProcessEnv): readonly string[] {
  const locale = environment['LC_ALL'] || environment['LC_MESSAGES'] || environment['LANG'] || '';
  const tag = toTag(locale);
  // The plain "C" locale switches translation off, the list of wishes included.
  if (tag === null) return [];
  return unique([...(environment['LANGUAGE'] ?? '').split(':').map(toTag), tag]);
}

const SCRIPTS: { readonly [modifier: string]: string } = {
  latin: 'Latn',
  cyrillic: 'Cyrl',
  devanagari: 'Deva',
};

/** "de_AT.UTF-8" gives "de-AT", "sr_RS@latin" gives "sr-Latn-RS"; null for what names no language. */
function toTag(locale: string): string | null {
  const [name = '', modifier = ''] = locale.replace(/\.[^@]*/, '').split('@');
  if (name === '' || name === 'C' || name === 'POSIX') return null;
  const [language, ...rest] = name.split(/[_-]/);
  const script = SCRIPTS[modifier];
  try {
    return Intl.getCanonicalLocales([language, ...(script ? [script] : []), ...rest].join('-'))[0] ?? null;
  } catch {
    return null;
  }
}

function unique(tags: readonly (string | null)[]): readonly string[] {
  return Object.freeze([...new Set(tags.filter((tag) => tag !== null))]);
}
