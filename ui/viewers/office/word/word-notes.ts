import type { WordModel, WordNode } from './word-model.ts';
import { formatWordNumber } from './word-numbers.ts';

const NOTES = { footnoteReference: 'word-footnote', endnoteReference: 'word-endnote' } as const;

/** Marks the numbers of notes in the text: the renderer counts them anew on each page. */
export function markWordNotes(node: WordNode): void {
  node.children = node.children?.map((child) => {
    markWordNotes(child);
    const className = NOTES[child.type as keyof typeof NOTES] as string | undefined;
    return className ? { type: 'run', className, children: [child] } : child;
  });
}

/** Counts the notes of the whole document, in the text and where they are printed. */
export function numberWordNotes(pages: readonly Element[], { settingsPart }: WordModel): void {
  const { footnoteProps, endnoteProps } = settingsPart?.settings ?? {};
  const kinds = [
    { name: NOTES.footnoteReference, format: footnoteProps?.nummeringFormat ?? 'decimal' },
    { name: NOTES.endnoteReference, format: endnoteProps?.nummeringFormat ?? 'lowerRoman' },
  ];
  const counts = kinds.map(() => 0);
  for (const page of pages) {
    const lists = [...page.querySelectorAll<HTMLOListElement>(':scope > ol')];
    for (const [index, { name, format }] of kinds.entries()) {
      const numbers = [...page.querySelectorAll(`.${name} sup`)];
      const first = counts[index]! + 1;
      for (const number of numbers) number.textContent = formatWordNumber((counts[index]! += 1), format);
      const isPrintedHere = index === 0 ? numbers.length > 0 : page === pages.at(-1);
      const list = isPrintedHere ? lists.shift() : undefined;
      for (const [place, note] of [...(list?.children ?? [])].entries()) {
        const number = formatWordNumber((index === 0 ? first : 1) + place, format);
        note.setAttribute('style', `list-style-type: "${number}. "`);
      }
    }
  }
}
