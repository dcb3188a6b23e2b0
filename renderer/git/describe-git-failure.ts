/*
 * Turns failures of git into sentences for the user. Recorded operation failures go by their code,
 * with an explained and shortened detail behind the summary, whereas status and preview failures
 * are recognized by patterns in their text. Details are isolated for bidirectional text before
 * they enter a translated sentence. The same record can also become a longer prompt for an
 * assistant, which takes the finished message and adds the raw output.
 */
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import type { PageMessageId } from '#localization/message-ids.ts';
import { describeError } from '#shared/describe-error.ts';
import { cleanGitErrorMessage, type GitErrorCode, type GitOperationErrorRecord } from './git-failures.ts';

/**
 * The Record type demands an entry for each code, so a new code does not compile until it has a
 * sentence here. Several codes may share one: the three kinds of rejected push read the same.
 */
const SUMMARIES: Readonly<Record<GitErrorCode, PageMessageId>> = {
  'checkout-overwrite': 'source-control.error.checkoutOverwrite',
  'checkout-worktree': 'source-control.error.checkoutWorktree',
  'checkout-not-found': 'source-control.error.checkoutNotFound',
  checkout: 'source-control.error.checkout',
  'branch-exists': 'source-control.error.branchExists',
  'branch-name': 'source-control.error.branchName',
  init: 'source-control.error.init',
  'pull-conflict': 'source-control.error.pullConflict',
  'pull-diverged': 'source-control.error.pullDiverged',
  pull: 'source-control.error.pull',
  'push-rejected': 'source-control.error.pushRejected',
  push: 'source-control.error.push',
  'commit-push-rejected': 'source-control.error.pushRejected',
  'commit-push-needs-pull': 'source-control.error.pushRejected',
  'commit-push': 'source-control.error.push',
  'cloud-backup': 'source-control.error.push',
  'author-unknown': 'source-control.error.authorUnknown',
  'nothing-to-commit': 'source-control.error.nothingToCommit',
  unfinished: 'source-control.error.unfinished',
  'in-the-way': 'source-control.error.inTheWay',
  'disk-full': 'common.failure.diskFull',
  'disk-silent': 'common.failure.noAnswer',
  locked: 'source-control.error.locked',
  forbidden: 'source-control.error.forbidden',
  interrupted: 'source-control.error.interrupted',
  'sign-in': 'source-control.error.signIn',
  signing: 'source-control.error.signing',
  unreachable: 'source-control.error.unreachable',
  'server-busy': 'common.failure.serverBusy',
  'not-allowed': 'source-control.error.notAllowed',
  'no-repository': 'source-control.error.noRepository',
  'no-git': 'source-control.error.noGit',
  commit: 'source-control.error.commit',
  generic: 'source-control.error.generic',
};

/** Hooks can say a lot; the dialog shows all of it. */
const LONGEST_DETAIL = 300;

/**
 * Without a detail the summary stands alone, so no empty explanation trails behind it.
 */
export function describeGitFailure({ code, detail }: GitOperationErrorRecord, t: MessageFormatter): string {
  const summary = t(SUMMARIES[code]);
  if (detail === null) return summary;
  const reason = explainFailure(detail, t); // a document that could not be saved has failed before git
  // Cut only after the explanation, so explainFailure sees the full text. A reason of 450
  // characters becomes its first 300 and an ellipsis; one of exactly 300 stays whole.
  const shown = reason.length > LONGEST_DETAIL ? `${reason.slice(0, LONGEST_DETAIL)}…` : reason;
  return t('source-control.error.withDetail', { summary, detail: bidiIsolate(shown) });
}

/** Why nobody can tell what has changed. */
export function describeStatusFailure(failure: string, t: MessageFormatter): string {
  // Takes the command out of git's own advice, up to the end of its line. Without a match exec
  // returns null, and the empty array leaves command undefined.
  const [command] = /git config --global --add safe\.directory .+/.exec(failure) ?? [];
  if (command !== undefined) return t('source-control.status.otherOwner', { command }); // as it can be copied
  // The s flag lets the detail span several lines. "Unable to read git status: code 128, fatal:
  // bad index" yields "code 128, fatal: bad index"; a text without "fatal: " or "error: " goes to
  // explainFailure instead.
  const [, detail] = /^Unable to read git status: (.*(?:fatal|error): .+)$/s.exec(failure) ?? [];
  if (detail === undefined) return explainFailure(failure, t);
  return t('source-control.status.unreadable', { detail: bidiIsolate(detail) });
}

/** Why a change that a pull would bring, or a push would send, cannot be shown. */
export function formatGitPreviewError(failure: unknown, t: MessageFormatter): string {
  // The patterns below ignore case and look anywhere in the cleaned text. The first group that
  // matches decides, so a missing common history wins over a missing branch.
  const text = cleanGitErrorMessage(describeError(failure));
  if (/no merge base|no common history|do not share a common history/i.test(text)) {
    return t('source-control.error.previewNoCommonHistory');
  }
  if (
    /remote branch is not available|branch is not available locally|bad revision|unknown revision|ambiguous argument/i.test(
      text,
    )
  ) {
    return t('source-control.error.previewBranchUnavailable');
  }
  // An empty text would leave the sentence with a blank detail, so it gets the wording without
  // one.
  return text
    ? t('source-control.error.previewWithDetail', { detail: bidiIsolate(text) })
    : t('source-control.error.preview');
}

/** A request for help that the user can give to an assistant. */
export function buildGitErrorPrompt(
  { operation, workspacePath, raw }: GitOperationErrorRecord,
  message: string,
  t: MessageFormatter,
): string {
  // A failure need not belong to a folder; the prompt then says that it is unknown.
  const workspace = workspacePath ?? t('source-control.prompt.unknown');
  // The raw output goes in uncut, within a fence that keeps its line breaks apart from the prose.
  // With null the heading and the fence are left out together.
  const output = raw === null ? [] : ['', t('source-control.prompt.rawOutput'), '```text', raw, '```'];
  return [
    t('source-control.prompt.intro'),
    '',
    t('source-control.prompt.operation', { operation }),
    t('source-control.prompt.workspace', { workspace }),
    '',
    t('source-control.prompt.summary'),
    message,
    ...output,
    '',
    t('source-control.prompt.request'),
  ].join('\n');
}
