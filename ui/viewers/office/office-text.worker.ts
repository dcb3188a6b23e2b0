import { failureOf, type Failure } from '#shared/coded-error.ts';
import {
  openOfficePackage,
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

/** Checks a package, and reads its text if that is wanted. The bytes come back for whoever draws them. */
export interface OfficeQuestion {
  readonly bytes: ArrayBuffer;
  readonly kind: OfficePackageKind;
  readonly limits: OfficePackageLimits;
  readonly text: 'presentation' | 'opendocument' | null;
  /** These come back expanded. */
  readonly keep: RegExp | null;
}

export type OfficeAnswer =
  | (Pick<OfficePackage, 'entries' | 'kept'> & {
      readonly bytes: ArrayBuffer;
      readonly text: PresentationText | OpenDocumentText | null;
    })
  | { readonly failure: Failure };

addEventListener('message', ({ data }: MessageEvent<OfficeQuestion>) => {
  void answer(data).then(
    (message) => postMessage(message, { transfer: [message.bytes] }),
    (error: unknown) => postMessage({ failure: failureOf(error) } satisfies OfficeAnswer),
  );
});

async function answer({ bytes, kind, limits, text, keep }: OfficeQuestion) {
  const opened = await openOfficePackage(new Uint8Array(bytes), limits, kind, keep);
  const extract = text === 'presentation' ? extractPresentationText : extractOpenDocumentText;
  const { entries, kept } = opened;
  return { bytes, entries, kept, text: text && (await extract(opened)) } satisfies OfficeAnswer;
}
