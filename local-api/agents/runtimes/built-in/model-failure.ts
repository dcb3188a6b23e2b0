/*
 * Gives failures with a known code a sentence for the user, and hands others back untouched. The
 * new error keeps the code and has the old one as its cause, so callers can go on telling failures
 * apart by code.
 */
import { fieldsOf } from '#shared/fields.ts';

const WORDS: Readonly<Record<string, string>> = {
  MODEL_IMAGE_UNSUPPORTED:
    'This model cannot see pictures. Choose another one, or send the message without them.',
  MODEL_UNAVAILABLE: 'The server no longer offers this model. Choose another one.',
  CATALOG_UNAVAILABLE: 'The server of this model cannot be reached. Start it, then try again.',
  CREDENTIAL_REQUIRED: 'The key for this model is missing. Enter it in the settings, under Models.',
  CREDENTIAL_UNAVAILABLE: 'The key for this model cannot be read. Unlock the keyring of the system.',
  CONNECTION_UNAVAILABLE_READ_ONLY: 'This conversation can only be read.',
  NEW_SESSION_REQUIRED: 'This conversation stays with its model connection. Begin a new one for this model.',
};

/** What a conversation tells of a failure that is otherwise known by its code. */
export function explainModelFailure(error: unknown): unknown {
  const { code } = fieldsOf(error);
  // A missing code becomes the text "undefined", which has no entry, so such an error comes back
  // as it was.
  const words = WORDS[String(code)];
  return words === undefined ? error : Object.assign(new Error(words, { cause: error }), { code });
}
