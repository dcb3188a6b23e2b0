/*
 * Runs `buildWordRedline` in a worker for each message and posts back the redline or the text of
 * the error.
 */
import { describeError } from '#shared/describe-error.ts';
import { buildWordRedline, type WordRedline, type WordRevisions } from './word-redline.ts';

export type WordRedlineAnswer = { readonly redline: WordRedline } | { readonly failure: string };

addEventListener('message', ({ data }: MessageEvent<WordRevisions>) => {
  // A rejection becomes a normal answer, so the sender hears of failures in the same way.
  const answer: Promise<WordRedlineAnswer> = buildWordRedline(data).then(
    (redline) => ({ redline }),
    (error: unknown) => ({ failure: describeError(error) }),
  );
  void answer.then((message) => postMessage(message));
});
