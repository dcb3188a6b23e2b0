import { execFile } from 'node:child_process';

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

  let languages = usualLanguages();
  function refresh(): void {
    const [program, ...args] = command as readonly [string, ...string[]];
    execFile(program, args, { timeout: 10_000, windowsHide: true }, (error, output) => {
      const tags = unique((output.match(/[A-Za-z][\w-]*/g) ?? []).map(toTag));
      if (!error && tags.length > 0) languages = tags;
    });
  }
  refresh();
  return () => {
    refresh();
    return languages;
  };
}

function usualLanguages(): readonly string[] {
  return Object.freeze([Intl.DateTimeFormat().resolvedOptions().locale]);
}

const COMMANDS: { readonly [platform: string]: readonly [string, ...string[]] } = {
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
