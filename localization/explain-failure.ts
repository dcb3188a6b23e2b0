import { describeError } from '#shared/describe-error.ts';
import { bidiIsolate } from './bidi-isolate.ts';
import type { MessageFormatter } from './message-formatter.ts';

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
  [/No program can show a file dialog\./, 'noFileDialog'],
  [/Saving takes too long\. Try again\.$/, 'noAnswer'],
  [/Unable to (?:close \d+ document working cop(?:y|ies)|save the source before copying it)\.$/, 'unsaved'],
  [/Overlapping Workspace Folder paths are not supported: /, 'overlapping'],
  [/is already open in another marrovek window\.$/, 'openElsewhere'],
  [/TERMINAL_AGENT_UNAVAILABLE$/, 'noAgent'],
  [/Close an unused tab and try again\.$/, 'tooManyTabs'],
  [/Project emoji is invalid\.$/, 'notEmoji'],
  [/Project icon (?:must be|dimensions|could not)/, 'notIcon'],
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
  const message = describeError(error);
  const known = KNOWN_FAILURES.find(([words]) => words.test(message));
  if (known) return t(`common.failure.${known[1]}`);
  const [, code = '', place = ''] = SYSTEM_FAILURE.exec(message) ?? [];
  if (!place || !Object.hasOwn(REASONS, code)) return message;
  const reason = REASONS[code as keyof typeof REASONS];
  return t(`common.failure.${reason}`, { path: bidiIsolate(place.replace(TEMPORARY_NAME, '')) });
}
