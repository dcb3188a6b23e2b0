import { ensureSyntaxTree } from '@codemirror/language';
import { EditorState } from '@codemirror/state';
import { highlightTree } from '@lezer/highlight';
import { exceedsUtf8ByteLimit } from '../../../../core/utf8-length.ts';
import { marroCodeHighlightStyle } from '../../../text/code-highlight-style.ts';
import { loadCodeLanguageExtension, resolveCodeLanguageKey } from '../../../text/code-language-support.ts';

export interface MarkdownCodeHighlightSegment {
  /** Null for plain text. */
  readonly className: string | null;
  readonly text: string;
}

/** More is shown plain: it would cost more than a frame at every key. */
const MAX_BYTES = 16 * 1024;
const MAX_LINE_LENGTH = 4 * 1024;
const MAX_SEGMENTS = 2048;

const SLICE_MS = 8;

/** All of the code in pieces; null when the code stays plain, or when `signal` says that it is no longer wanted. */
export async function highlightMarkdownCode(
  code: string,
  language: string,
  signal: AbortSignal,
): Promise<readonly MarkdownCodeHighlightSegment[] | null> {
  const key = resolveCodeLanguageKey(language, '');
  const isShort = !exceedsUtf8ByteLimit(code, MAX_BYTES) && !code.split('\n').some(isLong);
  if (key === 'plaintext' || !isShort) return null;
  const extension = await loadCodeLanguageExtension(key);
  const state = EditorState.create({ doc: code, extensions: extension });
  let tree = signal.aborted ? null : ensureSyntaxTree(state, code.length, SLICE_MS);
  while (!tree && !signal.aborted) {
    await nextTask(); // other keys come first
    tree = ensureSyntaxTree(state, code.length, SLICE_MS);
  }
  if (!tree || signal.aborted) return null;

  const segments: MarkdownCodeHighlightSegment[] = [];
  let position = 0;
  const add = (to: number, className: string | null) => {
    if (to > position) segments.push({ className, text: code.slice(position, to) });
    position = to;
  };
  highlightTree(tree, marroCodeHighlightStyle, (from, to, classes) => {
    add(from, null);
    add(to, classes);
  });
  add(code.length, null);
  return segments.length <= MAX_SEGMENTS ? segments : null;
}

function isLong(line: string): boolean {
  return line.length > MAX_LINE_LENGTH;
}

async function nextTask(): Promise<void> {
  await new Promise((resolve) => {
    setTimeout(resolve);
  });
}
