import type { WordNode, WordSection } from './word-model.ts';
import { formatWordNumber } from './word-numbers.ts';
import { SECTION_CLASS } from './word-pages.ts';

/** Fields that only the finished pages can answer. */
const FIELDS: Readonly<Record<string, string>> = { PAGE: 'word-page-number', NUMPAGES: 'word-page-count' };

/** Marks the results of such fields. Some programs store a field without any; it gets a run of its own. */
export function markWordFields(node: WordNode): void {
  let field: string | undefined;
  let isResult = false;
  node.children = node.children?.flatMap((child) => {
    let hasEnded = false;
    for (const part of child.children ?? []) {
      if (part.type === 'instruction') field = FIELDS[/\w+/.exec(part.text ?? '')?.[0].toUpperCase() ?? ''];
      if (part.type === 'complexField') {
        isResult = part.charType === 'separate';
        hasEnded ||= part.charType === 'end';
      }
      if (part.type === 'text') child.fieldRun = false; // beside its signs
    }
    markWordFields(child);
    if (!field) return [child];
    if (isResult && child.children?.some(({ type }) => type === 'text')) {
      child.className = field;
      field = undefined;
      return [child];
    }
    if (!hasEnded) return [child];
    const result: WordNode = { type: 'run', className: field, children: [{ type: 'text', text: '' }] };
    field = undefined;
    return [child, result];
  });
}

/** Sections may count anew, and in another way. */
export function numberWordPages(pages: readonly Element[], sections: readonly WordSection[]): void {
  let number = 0;
  let format: string | null | undefined;
  for (const page of pages) {
    number += 1;
    const start = page.querySelector(`[class*="${SECTION_CLASS}"]`);
    if (start) {
      const [, index] = new RegExp(`${SECTION_CLASS}(\\d+)`).exec(start.getAttribute('class')!)!;
      const counting = sections[Number(index)]?.pageNumber;
      format = counting?.format;
      number = counting?.start ?? number;
    }
    write(page, FIELDS['PAGE']!, formatWordNumber(number, format));
    write(page, FIELDS['NUMPAGES']!, String(pages.length));
  }
}

function write(page: Element, field: string, text: string): void {
  for (const place of page.getElementsByClassName(field)) place.textContent = text;
}
