import type { default as Katex } from 'katex';

const MAX_EXPANSIONS = 1000;
/** A macro may repeat whatever the formula holds: a few hundred times 3 KB take minutes. */
const MAX_EXPANDED_LENGTH = 20_000;
const MACRO = /\\(?:[gex]?def|(?:re|provide)?newcommand|(?:re)?newenvironment|let|futurelet)(?![a-z])/i;
/** Laying out takes a part of the stack for each element in another; 900 of them end the whole page. */
const MAX_DEPTH = 300;
/** In em */
const MAX_SIZE = 500;

let katex: typeof Katex | null = null;
let loading: Promise<void> | null = null;

/** Null once formulas can be drawn. */
export function loadTex(): Promise<void> | null {
  if (katex) return null;
  loading ??= import('./katex.ts').then(
    (module) => void (katex = module.default),
    (error: unknown) => {
      loading = null;
      throw error;
    },
  );
  return loading;
}

/** Fails with what is wrong in the formula. */
export function renderTex(source: string, element: HTMLElement, isBlock: boolean): void {
  katex!.render(source, element, {
    displayMode: isBlock,
    throwOnError: true,
    strict: false,
    trust: false,
    maxExpand: MACRO.test(source)
      ? Math.min(MAX_EXPANSIONS, Math.ceil(MAX_EXPANDED_LENGTH / source.length))
      : MAX_EXPANSIONS,
    maxSize: MAX_SIZE,
    output: 'htmlAndMathml',
  });
  let level: readonly Element[] = [element];
  for (let depth = 0; level.length > 0; depth += 1) {
    if (depth > MAX_DEPTH) throw new Error('The formula is nested too deeply.');
    level = level.flatMap(({ children }) => [...children]);
  }
}
