import { AGENT_ACTIVITY_LIMITS } from '#shared/agent-activity/agent-activity.ts';
import type { Fields } from '#shared/fields.ts';
import { isPathText } from '#shared/agent-activity/hook-frame.ts';

/** A command that only reads, and what its options mean for the words behind it. */
interface ReadCommand {
  /** Options whose value is the next word. */
  readonly taking?: RegExp;
  /** Options that stand alone. With any other one it is not known what the command does. */
  readonly alone?: RegExp;
  /** The first word is no file but a pattern or a script, unless one of these options gives it. */
  readonly unlessGiven?: RegExp;
  /** Options whose value is a file that is read, too. */
  readonly reading?: RegExp;
}

const MAX_COMMAND_LENGTH = 65_536;
const SHELL_TOOL_NAMES = ['bash', 'exec_command', 'shell', 'terminal', 'unified_exec'];

const START: ReadCommand = { taking: /^(-[cn]|--(bytes|lines|sleep-interval|pid))$/ };
const SEARCH: ReadCommand = {
  taking:
    /^(-[ABCefgmtT]|--(after-context|before-context|context|file|glob|max-count|regexp|type|type-not))$/,
  alone:
    /^(-[chHilLnqsvwx]|--(count|files-with-matches|files-without-match|fixed-strings|hidden|ignore-case|line-number|no-heading|quiet|word-regexp))$/,
  unlessGiven: /^(-e|-f|--regexp|--file)$/,
};

const READ_COMMANDS: Readonly<Record<string, ReadCommand>> = {
  cat: {},
  file: {},
  nl: {},
  strings: {},
  wc: {},
  stat: { taking: /^(-f|--format|--printf)$/ },
  head: START,
  tail: START,
  od: {
    taking: /^(-[AjNStw]|--(address-radix|skip-bytes|read-bytes|strings|format|width))$/,
  },
  grep: SEARCH,
  rg: SEARCH,
  sed: {
    taking: /^(-[ef]|--expression|--file)$/,
    alone:
      /^(-[nErsuz]+|-[ef].+|--(expression|file)=.*|--(quiet|silent|regexp-extended|separate|unbuffered|null-data))$/,
    unlessGiven: /^(-[ef]|--(expression|file))/,
    reading: /^(-f|--file=?)/,
  },
};

/** A piece of a command line that means what it says, or what separates two commands. */
const PIECE =
  /'(?<single>[^']*)'|"(?<double>(?:\\[^]|[^"\\$`])*)"|\\(?<escaped>[^\n])|(?<plain>[^\s'"\\$`()<>;|&]+)|(?<next>\n|;|&&|\|)|[^\S\n]+/gy;
const ASSIGNMENT = /^[a-z_]\w*=[^$`]*$/i;
const EXPANDED = /:\/\/|[$`*?[\]{}~]/;

/** The files that a shell command plainly reads. Nothing is guessed: a variable in it, and there are none. */
export function projectShellReadPaths(toolName: string, { command }: Fields): readonly string[] {
  const isShell = SHELL_TOOL_NAMES.includes(toolName.toLowerCase());
  if (!isShell || typeof command !== 'string' || command.length > MAX_COMMAND_LENGTH) return [];
  const commands = splitCommands(command) ?? [];
  if (commands.some(([name]) => name === 'cd')) return []; // what follows lies elsewhere
  const paths = commands
    .flatMap(([name = '', ...words]) => findReadPaths(name, words))
    .filter((path) => isPathText(path) && !/^(-|\/dev\/null$)/.test(path) && !EXPANDED.test(path));
  return [...new Set(paths)].slice(0, AGENT_ACTIVITY_LIMITS.targetsPerActivity);
}

/** Each command begins with its name. Null when the shell would put in something, or writes a file. */
function splitCommands(text: string): readonly (readonly string[])[] | null {
  const commands: string[][] = [[]];
  let word = '';
  let length = 0;
  function endWord(): void {
    if (word !== '') commands.at(-1)!.push(word);
    word = '';
  }
  for (const { 0: piece, groups = {} } of text.matchAll(PIECE)) {
    length += piece.length;
    const { single, double, escaped, plain, next } = groups;
    const part = single ?? double?.replaceAll(/\\([^])/g, '$1') ?? escaped ?? plain;
    if (part !== undefined) word += part;
    else endWord();
    if (next !== undefined) commands.push([]);
  }
  endWord();
  return length === text.length ? commands.map(nameCommand) : null;
}

function nameCommand(words: readonly string[]): readonly string[] {
  const start = words.findIndex((word) => !ASSIGNMENT.test(word));
  const [program = '', ...others] = start < 0 ? [] : words.slice(start);
  return [program.slice(program.lastIndexOf('/') + 1).toLowerCase(), ...others];
}

function findReadPaths(name: string, words: readonly string[]): readonly string[] {
  if (!Object.hasOwn(READ_COMMANDS, name)) return [];
  const { taking, alone = /^-/, unlessGiven, reading } = READ_COMMANDS[name]!;
  const end = words.includes('--') ? words.indexOf('--') : words.length;
  const operands: string[] = [];
  const read: string[] = [];
  let isGiven = unlessGiven === undefined;
  for (let index = 0; index < end; index += 1) {
    const word = words[index]!;
    if (!word.startsWith('-')) {
      operands.push(word);
      continue;
    }
    const takesNext = taking?.test(word) ?? false;
    if (!takesNext && !alone.test(word)) return [];
    if (takesNext) index += 1;
    if (unlessGiven?.test(word)) isGiven = true;
    if (reading?.test(word)) read.push(takesNext ? (words[index] ?? '') : word.replace(reading, ''));
  }
  operands.push(...words.slice(end + 1));
  return [...read, ...operands.slice(isGiven ? 0 : 1)];
}
