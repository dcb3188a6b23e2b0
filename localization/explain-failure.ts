import { describeError } from '#shared/describe-error.ts';
import { bidiIsolate } from './bidi-isolate.ts';
import type { MessageFormatter } from './message-formatter.ts';
import type { PageMessageId } from './message-ids.ts';

/** How messages about files and folders end: `… ENOENT: no such file or directory, open '/notes/today.md'`. */
const SYSTEM_FAILURE = /\b(E[A-Z]+): [^,]+, \w+(?: '(.+?)'(?: -> '.+')?)?$/;
/** The hidden name of a half-written file, which stands beside its target. */
const TEMPORARY_NAME = /[\\/][^\\/]+\.marrovek-[^\\/]+\.tmp\b.*$/;

const REASONS = {
  ENOENT: 'missing',
  ENOTDIR: 'notFolder',
  EACCES: 'forbidden',
  EPERM: 'forbidden',
  EROFS: 'readOnly',
} as const;

/** By the codes of our own failures, wherever they were thrown. */
const TEXTS: Readonly<Record<string, PageMessageId>> = {
  EMOJI_REFUSED: 'common.failure.notEmoji',
  HOST_BUDGET_EXHAUSTED: 'common.failure.tooManyTabs',
  ICON_REFUSED: 'common.failure.notIcon',
  NO_FILE_DIALOG: 'common.failure.noFileDialog',
  TERMINAL_AGENT_UNAVAILABLE: 'common.failure.noAgent',
};

/** Frequent failures whose explanation names no path. */
const KNOWN_FAILURES = [
  [/\b(?:ENOSPC|EDQUOT): /, 'diskFull'],
  [/\bENAMETOOLONG: /, 'nameTooLong'],
  [/\bEINVAL: [^,]+, (?:open|mkdir|rename) /, 'nameRefused'],
  [/\bEXDEV: /, 'otherDisk'],
  [/Move across Projects is unavailable\./, 'otherProject'],
  [/Unable to parse MarroVek config: /, 'damagedSettings'],
  [/\bEBUSY: /, 'inUse'],
  [/\bEEXIST: |An item with that name already exists\.$/, 'exists'],
  [/The file is write-protected\.$/, 'writeProtected'],
  [/Symbolic links cannot be copied\.$/, 'linksInFolder'],
  [/Cannot (?:copy|move|import) a folder into itself\.$/, 'intoItself'],
  [/File is too large to edit in MarroVek Desktop\.$/, 'tooLarge'],
  [/File is too large to be shown\.$/, 'tooLargeToShow'],
  [/The system has no program to open it with\.$/, 'noProgram'],
  [/Saving takes too long\. Try again\.$/, 'noAnswer'],
  [/Unable to (?:close \d+ document working cop(?:y|ies)|save the source before copying it)\.$/, 'unsaved'],
  [/Overlapping Workspace Folder paths are not supported: /, 'overlapping'],
  [/is already open in another marrovek window\.$/, 'openElsewhere'],
  [/\b(?:ECONNREFUSED|ECONNRESET|ENOTFOUND|EAI_AGAIN|ETIMEDOUT|EHOSTUNREACH|ENETUNREACH)\b/, 'unreachable'],
  [/^The server of this model cannot be reached\./, 'unreachable'],
  [/^This model cannot see pictures\./, 'modelSeesNoPictures'],
  [/^The server no longer offers this model\./, 'modelGone'],
  [/^The key for this model /, 'modelKey'],
  [/ stopped with length\.$/, 'modelFull'],
  [/^This conversation stays with its model connection\./, 'otherModelServer'],
] as const;

/** What went wrong, in the user's language where the reason is a known one. */
export function explainFailure(error: unknown, t: MessageFormatter): string {
  const text = TEXTS[String(Object(error).code)];
  if (text) return t(text);
  const message = describeError(error);
  const known = KNOWN_FAILURES.find(([words]) => words.test(message));
  if (known) return t(`common.failure.${known[1]}`);
  const [, code = '', place = ''] = SYSTEM_FAILURE.exec(message) ?? [];
  if (!place || !Object.hasOwn(REASONS, code)) return message;
  const reason = REASONS[code as keyof typeof REASONS];
  return t(`common.failure.${reason}`, { path: bidiIsolate(place.replace(TEMPORARY_NAME, '')) });
}
