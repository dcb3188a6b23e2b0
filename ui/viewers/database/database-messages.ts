/*
 * Maps failure codes, and the reasons for which an object can't be read, to the ids of translated
 * texts. The lookup for one object first checks a short list of codes that concern that object
 * alone, and leaves the rest to the lookup for the whole file. Codes that no case names end in a
 * general text, so a new code still gives a message.
 */
import type { PageMessageId } from '#localization/message-ids.ts';
import type { DatabaseObject } from '#shared/previews/databases/database-records.ts';

/** Why a file can't be shown. One of the texts names the file. */
export function databaseFailureMessage(code: string): PageMessageId {
  switch (code) {
    case 'missing-member':
      return 'editor.unavailable.missing';
    case 'stale-input':
      return 'editor.database.expired';
    case 'recovery-required':
      return 'editor.database.recovery';
    case 'budget-exceeded':
    case 'timeout':
      return 'editor.database.budget';
    case 'permission-denied':
      return 'editor.database.permission';
    case 'unrecognized-format':
    case 'unsupported-version':
    case 'unsupported-object':
      return 'editor.database.unsupported';
    default:
      return 'editor.database.unavailable';
  }
}

/** Why one object can't be shown, although others in the file can. */
export function databaseObjectFailureMessage(code: string): PageMessageId {
  // The list is asked first, so 'unsupported-object' gives 'editor.database.objectFailed' here,
  // but 'editor.database.unsupported' when the whole file fails.
  return OF_THE_OBJECT.includes(code) ? 'editor.database.objectFailed' : databaseFailureMessage(code);
}
const OF_THE_OBJECT: readonly string[] = ['host-failed', 'unsupported-object', 'unsupported-version'];

export function databaseObjectUnavailableMessage(reason: DatabaseObject['unavailableReason']): PageMessageId {
  switch (reason) {
    case 'too-many-columns':
      return 'editor.database.objectUnavailableColumns';
    case 'generated-or-hidden-columns':
      return 'editor.database.objectUnavailableGenerated';
    // A missing reason ends here too.
    default:
      return 'editor.database.objectUnavailableKind';
  }
}
