import type { OfficePackage } from './packages/office-package.ts';
import { ENOUGH, parseXml } from './packages/parse-xml.ts';

export interface PresentationSlide {
  /** From 1. */
  readonly index: number;
  readonly title: string | null;
  readonly lines: readonly string[];
}

export interface PresentationText {
  readonly slides: readonly PresentationSlide[];
  /** So many more are left out. */
  readonly truncatedSlideCount: number;
}

export interface OpenDocumentText {
  readonly lines: readonly string[];
  readonly truncatedLines: boolean;
}

const MAX_SLIDES = 300;
const MAX_LINES_PER_SLIDE = 1_000;
const MAX_TOTAL_LINES = 20_000;
export const MAX_OPEN_DOCUMENT_TEXT_LINES = 400;
const MAX_START_TAGS = 250_000;

/** What is written on each slide. */
export async function extractPresentationText({
  names,
  readPieces,
}: OfficePackage): Promise<PresentationText> {
  const found = names
    .flatMap((name) => {
      const [, number] = /^ppt\/slides\/slide(\d+)\.xml$/i.exec(name) ?? [];
      return number === undefined ? [] : [{ name, number: Number(number) }];
    })
    .toSorted((one, other) => one.number - other.number);
  if (found.length === 0) throw new Error('The presentation package does not contain readable slide XML.');
  const slides: PresentationSlide[] = [];
  let total = 0;
  for (const { name } of found.slice(0, MAX_SLIDES)) {
    // oxlint-disable-next-line no-await-in-loop -- never more than one is expanded
    const [title = null, ...lines] = await readLines(readPieces(name), MAX_LINES_PER_SLIDE + 1);
    total += Math.max(1, lines.length + 1);
    if (lines.length >= MAX_LINES_PER_SLIDE || total > MAX_TOTAL_LINES) {
      throw new Error('The presentation text fallback exceeds its total output line budget.');
    }
    slides.push({ index: slides.length + 1, title, lines });
  }
  return { slides, truncatedSlideCount: found.length - slides.length };
}

/** The text of a document or presentation in an open format. */
export async function extractOpenDocumentText({
  readPieces,
}: Pick<OfficePackage, 'readPieces'>): Promise<OpenDocumentText> {
  const lines = await readLines(readPieces('content.xml'), MAX_OPEN_DOCUMENT_TEXT_LINES + 1);
  return {
    lines: lines.slice(0, MAX_OPEN_DOCUMENT_TEXT_LINES),
    truncatedLines: lines.length > MAX_OPEN_DOCUMENT_TEXT_LINES,
  };
}

/** In open formats: what somebody has deleted, what others remark, and what a speaker says. */
const UNSEEN = new Set(['tracked-changes', 'annotation', 'notes']);
/** They have no text, but part the words beside them. */
const GAPS = new Set(['line-break', 'tab', 'br']);

/** The paragraphs and headings, or where a text has none, its runs. Repetitions and empty ones are left out. */
async function readLines(pieces: AsyncIterable<string>, most: number): Promise<readonly string[]> {
  const found = { p: [] as string[], t: [] as string[] };
  const open: { readonly kind: 'p' | 't' | null; text: string }[] = [];
  let hasParagraphs = false;
  let unseen = 0;
  let count = 0;
  function add(text: string): void {
    if (unseen > 0) return;
    // A footnote lies within its paragraph, and is one itself.
    for (const kind of ['p', 't'] as const) {
      const element = open.findLast((one) => one.kind === kind);
      if (element) element.text += text;
    }
  }
  await parseXml(pieces, {
    open(name) {
      count += 1;
      if (count > MAX_START_TAGS) throw new Error('Office XML is too complex.');
      if (UNSEEN.has(name)) unseen += 1;
      if (GAPS.has(name)) add(' ');
      const kind = name === 'p' || name === 'h' ? 'p' : name === 't' ? 't' : null;
      hasParagraphs ||= kind === 'p';
      open.push({ kind, text: '' });
    },
    text: add,
    close(name) {
      if (UNSEEN.has(name)) unseen -= 1;
      const { kind, text } = open.pop()!;
      const line = text.replace(/\s+/g, ' ').trim();
      if (!kind || line === '' || line === found[kind].at(-1)) return;
      if (found[kind].length < most) found[kind].push(line);
      if (found.p.length === most) throw ENOUGH;
    },
  });
  return hasParagraphs ? found.p : found.t;
}
