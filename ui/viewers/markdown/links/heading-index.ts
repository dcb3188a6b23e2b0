import { syntaxTree } from '@codemirror/language';
import type { EditorState } from '@codemirror/state';
import { IterMode, type SyntaxNodeRef, type Tree } from '@lezer/common';
import { getFrontMatterEnd } from '../syntax/front-matter.ts';

export interface MarkdownHeading {
  readonly level: number;
  /** Of its text, where a link to it leads. */
  readonly position: number;
  /** Without marks; empty while somebody has only begun it. */
  readonly text: string;
  /** Its name in links; headings with one text are told apart by a number. No link finds one without a text. */
  readonly slug: string;
}

const known = new WeakMap<Tree, readonly MarkdownHeading[]>();

/** In their order. A `#` in code is none. */
export function getMarkdownHeadings(state: EditorState): readonly MarkdownHeading[] {
  const tree = syntaxTree(state);
  const headings = known.get(tree) ?? readHeadings(state, tree);
  known.set(tree, headings);
  return headings;
}

function readHeadings({ doc }: EditorState, tree: Tree): readonly MarkdownHeading[] {
  const headings: MarkdownHeading[] = [];
  const counts = new Map<string, number>();
  const textFrom = getFrontMatterEnd(doc);
  tree.iterate({
    mode: IterMode.IgnoreMounts | IterMode.IgnoreOverlays,
    enter({ name, from, to }) {
      const level = getHeadingLevel({ name });
      if (to <= textFrom) return false;
      if (level === null) return /^(?:Document|Blockquote|BulletList|OrderedList|ListItem)$/.test(name);
      const [line = ''] = doc.sliceString(from, to).split('\n', 1);
      const text = plainText(line.replace(/^\s*#{1,6}(?=\s|$)/, '').replace(/\s+#+\s*$/, ''));
      const slug = slugifyMarkdownHeading(text);
      const count = text === '' ? 0 : (counts.get(slug) ?? 0);
      counts.set(slug, count + 1);
      const start = from + line.length - line.replace(/^\s*(?:#{1,6}(?:\s+|$))?/, '').length;
      headings.push({ level, position: start, text, slug: count === 0 ? slug : `${slug}-${count}` });
      return false;
    },
  });
  return headings;
}

export function getHeadingLevel({ name }: Pick<SyntaxNodeRef, 'name'>): number | null {
  const match = /^(?:ATX|Setext)Heading(\d)$/.exec(name);
  return match && Number(match[1]);
}

/** A link names a heading by its slug or by its text. */
export function getMarkdownHeadingPosition(state: EditorState, fragment: string): number | null {
  const name = fragment.toLowerCase();
  if (name === '') return null;
  const heading = getMarkdownHeadings(state).find(
    ({ slug, text }) => slug === name || text.toLowerCase() === name,
  );
  return heading?.position ?? null;
}

function slugifyMarkdownHeading(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}\p{M}\s_-]/gu, '')
    .trim()
    .replace(/\s+/g, '-');
}

function plainText(markdown: string): string {
  return markdown
    .replace(/!?\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/[`*_~]/g, '')
    .trim();
}
