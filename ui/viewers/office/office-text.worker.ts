/*
 * Opens office packages away from the window's thread, within the limits that come with each
 * question. A question without a text reader only has its package checked; otherwise the named
 * reader extracts what is wanted. Either way the buffer is moved back with the answer, and a
 * failure is sent as data instead. Nothing is kept between messages.
 */
import { failureOf, type Failure } from '#shared/coded-error.ts';
import {
  assertNoPassword,
  openOfficePackage,
  openOfficePackageToRead,
  type OfficePackage,
  type OfficePackageLimits,
} from './packages/office-package.ts';
import type { OfficePackageKind } from './packages/zip-preflight.ts';
import {
  extractOpenDocumentText,
  extractPresentationText,
  type OpenDocumentText,
  type PresentationText,
} from './read-slide-texts.ts';

/** Checks a package, or reads what is wanted of it. The bytes come back for whoever draws them. */
export interface OfficeQuestion {
  readonly bytes: ArrayBuffer;
  readonly kind: OfficePackageKind;
  readonly limits: OfficePackageLimits;
  /**
   * Null asks for the check alone.
   */
  readonly text: keyof typeof READERS | null;
}

/** What slides are drawn from. Pictures are still packed: `readOfficeEntry` checks and expands them. */
export interface PresentationParts extends Pick<OfficePackage, 'entries'> {
  /**
   * By path within the package, such as ppt/slides/slide1.xml.
   */
  readonly texts: ReadonlyMap<string, string>;
}

/**
 * The receiver tells the two apart by whether there is a 'failure' key.
 */
export type OfficeAnswer =
  | {
      readonly bytes: ArrayBuffer;
      readonly text: PresentationText | OpenDocumentText | PresentationParts | null;
    }
  | { readonly failure: Failure };

addEventListener('message', ({ data }: MessageEvent<OfficeQuestion>) => {
  void answer(data).then(
    (message) => postMessage(message, { transfer: [message.bytes] }),
    (error: unknown) => postMessage({ failure: failureOf(error) } satisfies OfficeAnswer),
  );
});

const READERS = {
  slides: readPresentationParts,
  presentation: extractPresentationText,
  async opendocument(opened: OfficePackage): Promise<OpenDocumentText> {
    // Must come before the extraction, so that a protected file is reported as such.
    await assertNoPassword(opened);
    return extractOpenDocumentText(opened);
  },
} as const;

async function answer({ bytes, kind, limits, text }: OfficeQuestion) {
  const archive = new Uint8Array(bytes);
  if (text) {
    return {
      bytes,
      text: await READERS[text](openOfficePackageToRead(archive, limits, kind)),
    } satisfies OfficeAnswer;
  }
  // The opened package is dropped; what counts is that this rejects when a check fails.
  await openOfficePackage(archive, limits, kind);
  return { bytes, text } satisfies OfficeAnswer;
}

async function readPresentationParts({
  entries,
  names,
  readText,
}: OfficePackage): Promise<PresentationParts> {
  // Takes ppt/slides/slide1.xml and ppt/slides/_rels/slide1.xml.rels, but neither
  // ppt/notesSlides/notesSlide1.xml nor ppt/media/image1.png.
  const texts = new Map<string, string>();
  for (const name of names) {
    // oxlint-disable-next-line no-await-in-loop -- never more than one is expanded
    if (/^ppt\/(?!notes).*\.(?:xml|rels)$/.test(name)) texts.set(name, (await readText(name))!);
  }
  return { entries, texts };
}
