/*
 * Chooses a translatable message for a failed setup by the words in its description.
 */
import type { PageMessageId } from '#localization/message-ids.ts';
import { describeError } from '#shared/describe-error.ts';

/** By the words of those who check a setup. The first that fits counts. */
const SETUP_ERRORS: readonly (readonly [words: RegExp, message: PageMessageId])[] = [
  [/valid HTTP|credential-free/i, 'editor.app.setup.errorUrl'],
  [/changed while setup/i, 'editor.app.setup.errorChanged'],
  [/inside|relative path|working directory/i, 'editor.app.setup.errorWorkspace'],
  [/not found|package\.json/i, 'editor.app.setup.errorPreflight'],
  [/command|quote|escape/i, 'editor.app.setup.errorCommand'],
];

export function toSetupError(error: unknown): PageMessageId {
  const message = describeError(error);
  // "Enter a valid start command." fits none of the first four rows and gets errorCommand from the
  // last. Words that no row knows get the general message.
  return SETUP_ERRORS.find(([words]) => words.test(message))?.[1] ?? 'editor.app.setup.errorGeneric';
}
