/*
 * Reads the text behind an opening fence into a language and, where it names one, a quoted range
 * of a file. The short form is tried first, then attributes, and both pass through
 * createReference, which refuses impossible ranges. A written language wins over one inferred from
 * the path. The other exports check, clean or format such values for display.
 */
import type { MarkdownCodeSourceReference } from '../../contract/feature-data.ts';

/*
 * What stands behind the opening fence: `ts file="src/app.ts" lines="12-20"`, or short `12:20:src/app.ts`.
 */

export interface MarkdownCodeFenceInfo {
  /** As it was written; of the quoted file when nobody wrote one. */
  readonly language: string;
  /**
   * Null unless both a path and a valid line range were given.
   */
  readonly sourceReference: MarkdownCodeSourceReference | null;
}

/**
 * Extensions by language, separated by spaces; the map below turns this around for lookup.
 */
const EXTENSIONS: Readonly<Record<string, string>> = {
  bash: 'bash sh zsh',
  c: 'c h',
  cpp: 'cc cpp cxx hpp',
  csharp: 'cs',
  elixir: 'ex exs',
  fsharp: 'fs fsx',
  html: 'htm html',
  javascript: 'cjs js mjs',
  kotlin: 'kt kts',
  latex: 'tex',
  markdown: 'md',
  mermaid: 'mmd',
  perl: 'pl',
  protobuf: 'proto',
  python: 'py',
  ruby: 'rb',
  rust: 'rs',
  text: 'txt',
  typescript: 'cts mts ts',
  yaml: 'yaml yml',
};

/** An extension that is not here names its language itself. */
const CODE_LANGUAGE_BY_EXTENSION: ReadonlyMap<string, string> = new Map(
  Object.entries(EXTENSIONS).flatMap(([language, list]) =>
    list.split(' ').map((extension): [string, string] => [extension, language]),
  ),
);

/**
 * Name, then a value in double quotes, in single quotes or bare up to the next space. Inside
 * quotes a backslash keeps the following character from ending the value.
 */
const ATTRIBUTE = /(?:^|\s)([a-z][\w-]*)=("(?:\\.|[^"\\])*"|'(?:\\.|[^'\\])*'|\S+)/gi;

export function parseMarkdownCodeFenceInfo(info: string): MarkdownCodeFenceInfo {
  const text = info.trim();
  // The path takes all the rest, further colons and spaces included.
  const short = /^(\d+):(\d+):(.+)$/.exec(text);
  const shortReference = short && createReference(short[3]!, Number(short[1]), Number(short[2]));
  // A short form with an impossible range, such as 20:12:a.ts, goes on to the ordinary reading
  // below.
  if (shortReference) {
    return { language: inferCodeLanguageFromPath(shortReference.path), sourceReference: shortReference };
  }

  const attributes = [...text.matchAll(ATTRIBUTE)].map(
    ([, name, value]) => [name!.toLowerCase(), decodeAttribute(value!)] as const,
  );
  // The first of these names as written wins; the others are ignored.
  const path = attributes.find(([name]) => name === 'file' || name === 'source' || name === 'path')?.[1];
  const lines = parseLineRange(attributes.find(([name]) => name === 'lines')?.[1] ?? '');
  const sourceReference = path && lines ? createReference(path, ...lines) : null;
  const [word = ''] = text.split(/\s/, 1);
  // Without a language the first word is already an attribute: `file="src/app.ts" lines="12-20"`
  // gives '' here, and then "typescript" from the path.
  const language = word.includes('=') ? '' : word;
  return {
    language: language || (sourceReference ? inferCodeLanguageFromPath(sourceReference.path) : ''),
    sourceReference,
  };
}

export function isMermaidCodeBlockLanguage(language: string): boolean {
  return /^(?:mermaid|mmd)$/i.test(language.trim());
}

/** What can stand behind a fence as one word. */
export function sanitizeCodeLanguage(language: string): string {
  // Whitespace would end the word, and a backtick in the info would keep a backtick fence from
  // opening a block.
  return language.trim().replace(/\s+/g, '-').replace(/[`~]/g, '');
}

/** Such as "src/app.go · L12–20". */
export function formatMarkdownCodeSourceReference({
  path,
  startLine,
  endLine,
}: MarkdownCodeSourceReference): string {
  return `${path} · L${startLine}${endLine === startLine ? '' : `–${endLine}`}`;
}

function inferCodeLanguageFromPath(path: string): string {
  // Either kind of slash separates folders, whatever the platform.
  const name = path.trim().split(/[\\/]/).at(-1)!.toLowerCase();
  if (name === 'dockerfile' || name === 'makefile') return name;
  const extension = name.includes('.') ? name.split('.').at(-1)! : '';
  // An unknown extension passes only if it is short and plain: "go" stays "go", while a name
  // without a dot gives ''.
  return CODE_LANGUAGE_BY_EXTENSION.get(extension) ?? (/^[a-z\d+#-]{1,16}$/.test(extension) ? extension : '');
}

function decodeAttribute(value: string): string {
  if (value.startsWith('"')) {
    // Double quotes follow JSON escapes; a value that breaks them counts as empty, and an empty
    // path gives no reference.
    try {
      return JSON.parse(value) as string;
    } catch {
      return '';
    }
  }
  if (!value.startsWith("'")) return value;
  return value.slice(1, -1).replaceAll("\\'", "'").replaceAll('\\\\', '\\');
}

/** "12", "L12-L20", "12..20" */
function parseLineRange(value: string): readonly [number, number] | null {
  const match = /^L?(\d+)(?:\s*(?:-|:|\.\.)\s*L?(\d+))?$/i.exec(value.trim());
  // A single number is a range of one line: "12" gives 12 to 12.
  return match && [Number(match[1]), Number(match[2] ?? match[1])];
}

function createReference(
  rawPath: string,
  startLine: number,
  endLine: number,
): MarkdownCodeSourceReference | null {
  const path = rawPath.trim();
  // Longer digit runs would be rounded to another line number.
  const isRange = Number.isSafeInteger(startLine) && Number.isSafeInteger(endLine);
  // Lines count from 1, and a reversed range is refused rather than swapped.
  const isValid = path !== '' && !/[\r\n]/.test(path) && isRange && startLine >= 1 && endLine >= startLine;
  return isValid ? { path, startLine, endLine } : null;
}
