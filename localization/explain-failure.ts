/*
 * Turns a failure of any shape into one sentence for the user. A known code decides first, then a
 * pattern for frequent system failures, then the path at the end of a system message; what matches
 * none of these is shown in its own words. The tables hold message ids or their endings, and the
 * formatter passed in makes the text. Last, the file that the failure is about is named, unless
 * the sentence names it already.
 */
import { codeOf, type FileFailure } from '#shared/coded-error.ts';
import { describeError } from '#shared/describe-error.ts';
import { bidiIsolate } from './bidi-isolate.ts';
import type { MessageFormatter } from './message-formatter.ts';
import type { PageMessageId } from './message-ids.ts';

/** How messages about files and folders end: `… ENOENT: no such file or directory, open '/notes/today.md'`. */
const SYSTEM_FAILURE = /\b(E[A-Z]+): [^,]+, \w+(?: '(.+?)'(?: -> '.+')?)?$/;
/** The hidden name of a half-written file, which stands beside its target. */
const TEMPORARY_NAME = /[\\/][^\\/]+\.marrovek-[^\\/]+\.tmp\b.*$/;

/**
 * Endings of `common.failure.` ids for the codes whose explanation names the file or folder. A
 * code belongs here only if its message takes a `path`.
 */
const REASONS = {
  ENOENT: 'missing',
  ENOTDIR: 'notFolder',
  EACCES: 'forbidden',
  EPERM: 'forbidden',
  EROFS: 'readOnly',
} as const;

/** By the codes of our own failures, wherever they were thrown. */
const TEXTS: Readonly<Record<string, PageMessageId>> = {
  AGENT_RUNS: 'common.failure.agentRuns',
  CATALOG_UNAVAILABLE: 'common.failure.unreachable',
  CLOUD_HISTORY_CHANGING: 'cloud.history.changing',
  CLOUD_SIGN_IN_EXPIRED: 'common.failure.signInExpired',
  CLOUD_UNREACHABLE: 'common.failure.unreachable',
  CONFIG_DAMAGED: 'common.failure.damagedSettings',
  CREDENTIAL_HELPER_MISSING: 'common.failure.noGitKeyring',
  CREDENTIAL_REQUIRED: 'common.failure.modelKey',
  CREDENTIAL_UNAVAILABLE: 'common.failure.modelKey',
  DISK_FULL: 'common.failure.diskFull',
  DOCUMENTS_UNSAVED: 'common.failure.unsaved',
  DOWNLOAD_DAMAGED: 'updates.failure.damaged',
  EMOJI_REFUSED: 'common.failure.notEmoji',
  FOLDERS_OVERLAP: 'common.failure.overlapping',
  FOLDER_SILENT: 'common.failure.noAnswer',
  HOST_BUDGET_EXHAUSTED: 'common.failure.tooManyTabs',
  ICON_REFUSED: 'common.failure.notIcon',
  INTO_ITSELF: 'common.failure.intoItself',
  IS_LINK: 'common.failure.link',
  LFS_UNSUPPORTED: 'common.failure.publishLfs',
  LINK_IN_FOLDER: 'common.failure.linksInFolder',
  MERGE_TIP_UNSUPPORTED: 'common.failure.publishMerge',
  MODEL_FULL: 'common.failure.modelFull',
  MODEL_IMAGE_UNSUPPORTED: 'common.failure.modelSeesNoPictures',
  MODEL_UNAVAILABLE: 'common.failure.modelGone',
  NAME_TAKEN: 'common.failure.exists',
  NEW_SESSION_REQUIRED: 'common.failure.otherModelServer',
  NOT_FILE: 'editor.unavailable.notText', // a pipe, a socket or a device
  NOT_PDF: 'common.failure.notPdf',
  NO_FILE_DIALOG: 'common.failure.noFileDialog',
  NO_LONGER_TEXT: 'common.failure.noLongerText',
  NO_PROGRAM: 'common.failure.noProgram',
  ONLY_FILES: 'common.failure.onlyFiles',
  OPEN_ELSEWHERE: 'common.failure.openElsewhere',
  OTHER_PROJECT: 'common.failure.otherProject',
  PAGE_CRASHED: 'common.failure.pageCrashed',
  PAGE_DISTURBS: 'common.failure.pageDisturbs',
  PAGE_HANGS: 'common.failure.pageHangs',
  PROGRAM_FORBIDDEN: 'common.failure.programForbidden',
  PROJECT_CLOSE_FAILED: 'common.failure.projectRuns',
  PUBLISHING_ELSEWHERE: 'common.failure.publishingElsewhere',
  SAVE_UNANSWERED: 'common.failure.noAnswer',
  SECURE_STORAGE_UNAVAILABLE: 'common.failure.noKeyring',
  SHALLOW_UNSUPPORTED: 'common.failure.publishShallow',
  SHELL_SILENT: 'common.failure.shellSilent',
  TERMINAL_AGENT_UNAVAILABLE: 'common.failure.noAgent',
  TERMINAL_RUNS: 'common.failure.terminalRuns',
  TOO_LARGE_TO_EDIT: 'common.failure.tooLarge',
  TOO_LARGE_TO_SHOW: 'common.failure.tooLargeToShow',
  TOO_MANY_PAGES: 'common.failure.tooManyPages',
  TOO_MANY_SHAPES: 'common.failure.tooManyShapes',
  UPDATES_FORBIDDEN: 'updates.reason.forbidden',
  UPDATES_IN_DEVELOPMENT: 'updates.reason.development',
  UPDATES_NOT_INSTALLED: 'updates.reason.notInstalled',
  UPDATES_UNPUBLISHED: 'updates.reason.unpublished',
  UPDATES_UNREACHABLE: 'updates.failure.unreachable',
  UPDATE_FEED_INVALID: 'updates.failure.notForHere',
  UPDATE_NEEDS_SPACE: 'updates.failure.needsSpace',
  UPDATE_NOT_SIGNED: 'updates.failure.notSigned',
  UPPER_FOLDER_UNCONFIRMED: 'common.failure.publishUpperFolder',
  VIEWER_PACK_CHANGED: 'common.failure.packChanged',
  VIEWER_PACK_DAMAGED: 'plugins.unusable.damaged',
  VIEWER_PACK_INCOMPATIBLE: 'common.failure.packIncompatible',
  VIEWER_PACK_INVALID: 'common.failure.packInvalid',
  VIEWER_PACK_LIMIT: 'common.failure.packLimit',
  VIEWER_PACK_OTHER_PUBLISHER: 'common.failure.packOtherPublisher',
  VIEWER_PACK_REPLACED: 'common.failure.packReplaced',
  VIEWER_PACK_SELECTION: 'common.failure.packSelection',
  VIEWER_PACK_UNTRUSTED: 'common.failure.packUntrusted',
  WRITE_PROTECTED: 'common.failure.writeProtected',
};

/** Frequent failures of the system, whose explanation names no path. */
const SYSTEM_FAILURES = [
  [/\b(?:ENOSPC|EDQUOT): /, 'diskFull'],
  [/\bEIO: /, 'diskFault'],
  [/\b(?:EMFILE|ENFILE|ENOMEM)\b|\bspawn .+ EAGAIN\b/, 'systemLimit'],
  [/\bENAMETOOLONG: /, 'nameTooLong'],
  [/\bEINVAL: [^,]+, (?:open|mkdir|rename) /, 'nameRefused'],
  [/\bEXDEV: /, 'otherDisk'],
  [/\bEBUSY: /, 'inUse'],
  [/\bEEXIST: /, 'exists'],
  [/^(?:Request failed \()?5\d\d\b/, 'serverBusy'],
  [/\b(?:ECONNREFUSED|ECONNRESET|ENOTFOUND|EAI_AGAIN|ETIMEDOUT|EHOSTUNREACH|ENETUNREACH)\b/, 'unreachable'],
] as const;

/** What went wrong, in the user's language where the reason is a known one. */
export function explainFailure(error: unknown, t: MessageFormatter): string {
  // Object() makes an empty object of null and undefined, so taking the subject out of whatever
  // was thrown cannot fail. A plain string or an ordinary Error simply has no subject.
  const { subject }: Partial<FileFailure> = Object(error);
  // The reason must be worked out first, because its finished text decides whether the subject
  // still has to be added.
  const detail = explainReason(error, t);
  // With the subject a.md, a missing file already reads "… a.md" and stays as it is, while a full
  // disk names nothing and gets the name in front. Both parts are isolated, so that a name written
  // from right to left cannot reorder the sentence around it.
  return subject === undefined || detail.includes(subject)
    ? detail
    : t('common.failure.about', { name: bidiIsolate(subject), detail: bidiIsolate(detail) });
}

/**
 * Goes from the surest sign to the weakest: code, then known words, then the path in the message.
 * Each step returns, so a later one sees only what the earlier ones did not know.
 */
function explainReason(error: unknown, t: MessageFormatter): string {
  // The code comes before the message because an error may wrap another: "Unable to copy: Taken."
  // with a NAME_TAKEN cause is still explained as a name that exists. An error without a code
  // finds no entry here.
  const text = TEXTS[codeOf(error) ?? ''];
  if (text) return t(text);
  const message = describeError(error);
  // The first match wins, so the order of the list counts. The patterns have no g flag and
  // therefore keep no position between calls.
  const known = SYSTEM_FAILURES.find(([words]) => words.test(message));
  if (known) return t(`common.failure.${known[1]}`);
  // For "ENOENT: no such file or directory, rename '/notes/a.md' -> '/notes/b.md'" this gives
  // ENOENT and /notes/a.md, the source and not the target. Without a match both stay empty.
  const [, code = '', place = ''] = SYSTEM_FAILURE.exec(message) ?? [];
  // Unknown codes and messages without a path keep their own words, less the HTTP prefix: "Request
  // failed (409): The name is taken." becomes "The name is taken." Statuses from 500 to 599 were
  // answered above. The own-property check is also what makes the cast below hold.
  if (!place || !Object.hasOwn(REASONS, code)) return message.replace(/^Request failed \(\d+\): /, '');
  const reason = REASONS[code as keyof typeof REASONS];
  // /notes/.a.md.marrovek-12-9a7a464d.tmp first loses its last part and then gives "notes", the
  // folder, since the user doesn't know the temporary file. Both kinds of slash separate, so
  // Windows paths work too.
  const name = place.replace(TEMPORARY_NAME, '').split(/[\\/]/).at(-1); // a whole path would fill the list of files
  // A path that ends in a slash, such as the root, has an empty last part; then the whole path is
  // shown.
  return t(`common.failure.${reason}`, { path: bidiIsolate(name || place) });
}
