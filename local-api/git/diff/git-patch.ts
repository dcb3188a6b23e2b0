import type { GitDiffLine, GitFileDiff } from '#shared/git/workspace-git-history.ts';
import { stripGitPrefix } from '../git-texts.ts';

const GIT_DETAIL_MAX_FILE_DIFF_LINES = 900;
/** Of all files of a patch together. */
const GIT_DETAIL_MAX_TOTAL_DIFF_LINES = 4000;
/** Longer than any paragraph. One line of minified code, or a picture in a notebook, would hold up the page for seconds. */
const MAX_LINE_LENGTH = 10_000;

/** What git prints with `--patch`, file by file. Of a long patch only the first lines are kept. */
export function parseGitPatch(patch: string): readonly GitFileDiff[] {
  let linesLeft = GIT_DETAIL_MAX_TOTAL_DIFF_LINES;
  return `\n${patch}`
    .split('\ndiff --git ') // every line of a file has a mark before it
    .slice(1)
    .map((section) => {
      const file = parseFile(section, Math.min(linesLeft, GIT_DETAIL_MAX_FILE_DIFF_LINES));
      linesLeft -= file.lines.length;
      return file;
    });
}

function parseFile(section: string, maxLines: number): GitFileDiff {
  const [names = '', ...rest] = section.split(/\r?\n/);
  const firstHunk = rest.findIndex((line) => line.startsWith('@@ '));
  const header = firstHunk < 0 ? rest : rest.slice(0, firstHunk);
  const find = (start: string) => header.find((line) => line.startsWith(start))?.slice(start.length);

  const oldPath = find('rename from ');
  const all = firstHunk < 0 ? [] : parseHunks(rest.slice(firstHunk));
  const shown = showLines(all, maxLines);
  const binary = find('Binary files ') !== undefined;
  const count = (kind: GitDiffLine['kind']) =>
    binary ? null : all.filter((line) => line.kind === kind).length;
  return {
    path: unquote(find('rename to ') ?? secondName(names)),
    oldPath: oldPath === undefined ? null : unquote(oldPath),
    status:
      (oldPath !== undefined && 'renamed') ||
      (find('new file mode ') !== undefined && 'added') ||
      (find('deleted file mode ') !== undefined && 'deleted') ||
      'modified',
    binary,
    ...shown,
    additions: count('add'),
    deletions: count('remove'),
  };
}

/** The first lines, and of each the beginning. */
export function showLines(
  all: readonly GitDiffLine[],
  maxLines = GIT_DETAIL_MAX_FILE_DIFF_LINES,
): Pick<GitFileDiff, 'lines' | 'truncated' | 'omittedLines'> {
  const first = all.slice(0, maxLines);
  const isLong = ({ text }: GitDiffLine) => text.length > MAX_LINE_LENGTH;
  return {
    lines: first.map((line) =>
      isLong(line) ? { ...line, text: `${line.text.slice(0, MAX_LINE_LENGTH)}…` } : line,
    ),
    truncated: first.length < all.length || first.some(isLong),
    omittedLines: all.length - first.length,
  };
}

function parseHunks(hunks: readonly string[]): readonly GitDiffLine[] {
  let oldLine = 0;
  let newLine = 0;
  let hasOpenEnd = false;
  const lines = hunks.flatMap((line): GitDiffLine | readonly GitDiffLine[] => {
    const text = line.slice(1);
    switch (line.charAt(0)) {
      case '@': {
        const [, oldStart, newStart] = /^@@ -(\d+)(?:,\d+)? \+(\d+)/.exec(line) ?? [];
        oldLine = Number(oldStart);
        newLine = Number(newStart);
        return { kind: 'hunk', text: line };
      }
      case '+':
        return { kind: 'add', text, newLine: newLine++ };
      case '-':
        return { kind: 'remove', text, oldLine: oldLine++ };
      case ' ':
        return { kind: 'context', text, oldLine: oldLine++, newLine: newLine++ };
      default:
        hasOpenEnd ||= line.startsWith('\\'); // "\ No newline at end of file"
        return [];
    }
  });
  return hasOpenEnd ? keepLastLine(lines) : lines;
}

/** Git takes a line without an end for another one as soon as a line follows it. To those who read it is the same. */
function keepLastLine(lines: readonly GitDiffLine[]): readonly GitDiffLine[] {
  const start = lines.findLastIndex(({ kind }) => kind === 'context' || kind === 'hunk') + 1;
  const changed = lines.slice(start);
  if (changed.length < 3) return lines; // nothing but the end has changed
  const removed = changed.filter(({ kind }) => kind === 'remove');
  const added = changed.filter(({ kind }) => kind === 'add');
  const [lastBefore, last] = [removed.at(-1), added.at(-1)];
  const kept = added.find(({ text }) => text === lastBefore?.text);
  const line = kept ? lastBefore : removed.find(({ text }) => text === last?.text);
  const lineNow = kept ?? last;
  if (!line || !lineNow) return lines;
  const [old, now] = [removed.indexOf(line), added.indexOf(lineNow)];
  return [
    ...lines.slice(0, start),
    ...removed.slice(0, old),
    ...added.slice(0, now),
    { ...line, ...lineNow, kind: 'context' },
    ...removed.slice(old + 1),
    ...added.slice(now + 1),
  ];
}

/** "a/notes.md b/notes.md": both names are the same unless the file was renamed, and may hold blanks. */
function secondName(names: string): string {
  const second = names.slice((names.length + 1) / 2);
  return second.startsWith('"') ? `"${stripGitPrefix(second.slice(1))}` : stripGitPrefix(second);
}

const ESCAPES: Readonly<Record<string, string>> = {
  a: '\u0007',
  b: '\b',
  f: '\f',
  n: '\n',
  r: '\r',
  t: '\t',
  v: '\v',
};

/** Git puts a name in quotes when it holds some, or a control character. */
function unquote(name: string): string {
  if (!name.startsWith('"')) return name;
  return name
    .slice(1, -1)
    .replace(/\\(\d{3}|.)/g, (_, code: string) =>
      code.length === 3 ? String.fromCharCode(Number.parseInt(code, 8)) : (ESCAPES[code] ?? code),
    );
}
