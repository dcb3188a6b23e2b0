import { describeError } from '#shared/describe-error.ts';
import { bidiIsolate } from './bidi-isolate.ts';
import type { MessageFormatter } from './message-formatter.ts';

/** How messages about files and folders end: `… ENOENT: no such file or directory, open '/notes/today.md'`. */
const SYSTEM_FAILURE = /\b(E[A-Z]+): [^,]+, \w+(?: '(.+?)'(?: -> '.+')?)?$/;
/** What is being written has such a name in the folder that it is for. */
const TEMPORARY_NAME = /[\\/][^\\/]+\.marrovek-[^\\/]+\.tmp\b.*$/;

const REASONS = {
  ENOENT: 'missing',
  ENOTDIR: 'notFolder',
  EACCES: 'forbidden',
  EPERM: 'forbidden',
  EROFS: 'readOnly',
  ENOSPC: 'diskFull',
  EDQUOT: 'diskFull',
  EEXIST: 'exists',
  ENAMETOOLONG: 'nameTooLong',
} as const;

/** What the application itself says most often. */
const OWN_FAILURES = [
  [/An item with that name already exists\.$/, 'exists'],
  [/File is too large to edit in MarroVek Desktop\.$/, 'tooLarge'],
  [/The system has no program to open it with\.$/, 'noProgram'],
  [/Unable to close \d+ document working cop(?:y|ies)\.$/, 'unsaved'],
  [/Overlapping Workspace Folder paths are not supported: /, 'overlapping'],
  [/is already open in another marrovek window\.$/, 'openElsewhere'],
] as const;

/** What went wrong, in the user's language where the reason is a known one. */
export function explainFailure(error: unknown, t: MessageFormatter): string {
  const message = describeError(error);
  const own = OWN_FAILURES.find(([words]) => words.test(message));
  if (own) return t(`common.failure.${own[1]}`);
  const [, code = '', place = ''] = SYSTEM_FAILURE.exec(message) ?? [];
  if (!Object.hasOwn(REASONS, code)) return message;
  const reason = REASONS[code as keyof typeof REASONS];
  if (reason === 'diskFull' || reason === 'exists' || reason === 'nameTooLong') {
    return t(`common.failure.${reason}`);
  }
  return place
    ? t(`common.failure.${reason}`, { path: bidiIsolate(place.replace(TEMPORARY_NAME, '')) })
    : message;
}
