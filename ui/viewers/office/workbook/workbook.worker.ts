/*
 * Reads a spreadsheet in a worker: each message brings the bytes and a locale, and the parsed
 * preview or a failure is posted back.
 */
import { failureOf, type Failure } from '#shared/coded-error.ts';
import { parseSpreadsheetPreview } from './read-workbook.ts';
import type { SpreadsheetPreviewResult } from './workbook-model.ts';

export interface SpreadsheetQuestion {
  readonly bytes: ArrayBuffer;
  /** Of whoever reads it: numbers and dates follow it. */
  readonly locale: string;
}

/**
 * Just one of the two keys is present, which is how the receiver tells success from failure.
 */
export type SpreadsheetAnswer = { readonly result: SpreadsheetPreviewResult } | { readonly failure: Failure };

addEventListener('message', ({ data: { bytes, locale } }: MessageEvent<SpreadsheetQuestion>) => {
  parseSpreadsheetPreview(new Uint8Array(bytes), locale).then(
    (result) => postMessage({ result } satisfies SpreadsheetAnswer),
    (error: unknown) => postMessage({ failure: failureOf(error) } satisfies SpreadsheetAnswer),
  );
});
