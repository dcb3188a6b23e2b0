/*
 * Sends the bytes of a workbook to a worker and gives back its parsed result, within a time limit
 * and until the signal ends it.
 */
import { codedError } from '#shared/coded-error.ts';
import { runEditorWorker } from '../../../documents/tasks/editor-workers.ts';
import type { SpreadsheetPreviewResult } from './workbook-model.ts';
// oxlint-disable-next-line import/default -- the bundler makes the address
import script from './workbook.worker.ts?worker&url';
import type { SpreadsheetAnswer, SpreadsheetQuestion } from './workbook.worker.ts';

const DEFAULT_SPREADSHEET_WORKER_TIMEOUT_MS = 15_000;

/** Takes the bytes. */
export function parseSpreadsheetInWorker(
  bytes: ArrayBuffer,
  locale: string,
  signal: AbortSignal,
  timeoutMs = DEFAULT_SPREADSHEET_WORKER_TIMEOUT_MS,
): Promise<SpreadsheetPreviewResult> {
  // The buffer is transferred, not copied, so the caller cannot read it afterwards.
  return runEditorWorker('spreadsheet', {
    script,
    signal,
    inputBytes: bytes.byteLength,
    timeoutMs,
    message: { bytes, locale } satisfies SpreadsheetQuestion,
    transfer: [bytes],
    decode(data) {
      const answer = data as SpreadsheetAnswer;
      // The worker reports a failure as plain data; here it becomes an error again, with an empty
      // code if it had none.
      if ('failure' in answer) throw codedError(answer.failure.code ?? '', answer.failure.message);
      return answer.result;
    },
  });
}
