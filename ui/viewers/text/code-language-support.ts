import type { CloseBracketConfig } from '@codemirror/autocomplete';
import { LanguageDescription, type Language } from '@codemirror/language';
import { languages } from '@codemirror/language-data';
import { EditorState, type Extension } from '@codemirror/state';

/** The languages that code is highlighted in, each with the name under which its support is loaded. */
const LANGUAGES = {
  javascript: 'JavaScript',
  jsx: 'JSX',
  typescript: 'TypeScript',
  tsx: 'TSX',
  html: 'HTML',
  xml: 'XML',
  css: 'CSS',
  scss: 'SCSS',
  less: 'LESS',
  json: 'JSON',
  python: 'Python',
  yaml: 'YAML',
  sql: 'SQL',
  shell: 'Shell',
  toml: 'TOML',
  plaintext: null,
} as const;

export type CodeLanguageKey = keyof typeof LANGUAGES;

/** Other names of the languages, and the endings of their files. */
const ALIASES: Readonly<Record<string, CodeLanguageKey>> = {
  ts: 'typescript',
  cts: 'typescript',
  mts: 'typescript',
  js: 'javascript',
  cjs: 'javascript',
  es6: 'javascript',
  mjs: 'javascript',
  pac: 'javascript',
  py: 'python',
  pyi: 'python',
  pyw: 'python',
  pyx: 'python',
  yml: 'yaml',
  sh: 'shell',
  bash: 'shell',
  zsh: 'shell',
  shellscript: 'shell',
  sass: 'scss',
  htm: 'html',
  xhtml: 'html',
  svg: 'xml',
  jsonc: 'json',
  jsonl: 'json',
  text: 'plaintext',
  txt: 'plaintext',
};

/** The declared language holds, except where only the name tells that it has markup inside. */
export function resolveCodeLanguageKey(
  declaredLanguage: string | null | undefined,
  fileName: string,
): CodeLanguageKey {
  const named = normalizeLanguage(fileName.split('.').slice(1).at(-1));
  const declared = normalizeLanguage(declaredLanguage);
  if (named === 'tsx' && declared === 'typescript') return 'tsx';
  if (named === 'jsx' && declared === 'javascript') return 'jsx';
  return declared ?? named ?? 'plaintext';
}

const loadedLanguages = new Map<CodeLanguageKey, Extension>([['plaintext', []]]);

export function getLoadedCodeLanguage(key: CodeLanguageKey): Extension | undefined {
  return loadedLanguages.get(key);
}

/** Each language is loaded once, when the first document needs it. */
export async function loadCodeLanguageExtension(key: CodeLanguageKey): Promise<Extension> {
  const name = LANGUAGES[key];
  const description = name === null ? null : LanguageDescription.matchLanguageName(languages, name, false);
  const support = loadedLanguages.has(key) ? null : await description?.load();
  if (support) loadedLanguages.set(key, leaveTypingAlone(support.language));
  return loadedLanguages.get(key) ?? [];
}

/**
 * Whoever writes the end of an element or of a docstring in full gets just that. The languages' own support adds ends of
 * elements, and quotes by threes, which nobody can write over. In a shell script quotes lie within quotes, as in
 * `"$(basename "$file")"`, so that no quote tells whether it is the last.
 */
function leaveTypingAlone(language: Language): Extension {
  const [closing] = EditorState.create({ extensions: language }).languageDataAt<CloseBracketConfig>(
    'closeBrackets',
    0,
  );
  const brackets = closing?.brackets?.filter((bracket) =>
    language.name === 'shell' ? '([{'.includes(bracket) : bracket.length === 1,
  );
  return [language, brackets ? language.data.of({ closeBrackets: { ...closing, brackets } }) : []];
}

function normalizeLanguage(language: string | null | undefined): CodeLanguageKey | null {
  const name = language?.trim().toLowerCase() ?? '';
  if (Object.hasOwn(LANGUAGES, name)) return name as CodeLanguageKey;
  return Object.hasOwn(ALIASES, name) ? ALIASES[name]! : null;
}
