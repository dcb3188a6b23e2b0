import { createAiEditFile, isEdited, stableContentHash } from '#shared/edit-review/ai-edit-diff.ts';
import type { AiEditFile, AiEditRequest } from '#shared/edit-review/ai-edit-records.ts';
import { createKeyedQueue } from '#shared/keyed-queue.ts';
import { normalizeEntryPath, parentOfRelativePath } from '../files/path-policy.ts';
import { resolveLocalWorkspaceIdentity } from '../files/workspace-identity.ts';
import { takeBreaks } from '../take-breaks.ts';
import { BaselineTexts } from './baseline-texts.ts';
import { createReviewTally, isFull, isReviewed, readReviewText, readReviewTexts } from './review-texts.ts';
import { createTurnEdits, type TextChange, type TurnEdits } from './turn-edits.ts';

/*
 * Shows the user what others have done to a folder: agents, scripts, programs in a terminal. The texts of its files are
 * kept as the application last knew them, and compared with what the files hold after a change. All root paths are
 * canonical.
 */

interface ReviewState {
  readonly rootPath: string;
  /** Null until the folder has been looked through. */
  baseline: BaselineTexts | null;
  /** Of the folder that the baseline was taken from. */
  fsIdentity: string | null;
  /** When files and folders have changed since the last comparison; the empty path stands for the whole root. */
  pendingPaths: Map<string, number>;
  nextRequestIndex: number;
  latestRequest: AiEditRequest | null;
  /** What files held that have gone. Some programs take one away and bring it back. */
  readonly goneTexts: Map<string, string>;
  /** The user's own saves that are under way. */
  readonly ownSaves: Set<{ readonly path: string; readonly ended: Promise<void> }>;
  /** Files in which nothing is left to review. The next comparison tells of them. */
  readonly settledPaths: Set<string>;
  readonly turns: TurnEdits;
  /** By the turns that have ended, the newest last. */
  readonly turnRequests: Map<string, AiEditRequest | null>;
}

/** Quiet time after the last change before a comparison. */
export const WORKSPACE_EDIT_REVIEW_FLUSH_DELAY_MS = 1100;
/** With more of them, the whole root is compared. */
const MAX_PENDING_PATHS = 4096;
const MAX_GONE_TEXTS = 200;
/** Characters in the hunks of one request: the application stands still while it is sent. */
const MAX_REQUEST_LENGTH = 512 * 1024;
/** As many conversations as somebody has open at once, and looks at again. */
const MAX_TURN_REQUESTS = 8;

const reviews = new Map<string, ReviewState>();
/** One step of a review at a time: a comparison during a save would show the user their own text. */
const steps = createKeyedQueue<ReviewState>();

/** Completes when all later changes can be recognised. */
export async function initializeWorkspaceEditReview(rootPath: string): Promise<void> {
  const state = getReviewState(rootPath);
  if (state.baseline === null) await steps.run(state, () => ensureBaseline(state));
}

export function getLatestWorkspaceEditReviewRequest(rootPath: string): AiEditRequest | null {
  return reviews.get(rootPath)?.latestRequest ?? null;
}

/** Somebody has changed this file or folder; null when it may have been any. */
export function noteWorkspaceEditReviewPath(rootPath: string, changedPath: string | null): void {
  if (changedPath !== null && !isReviewed(changedPath)) return;
  const state = getReviewState(rootPath);
  const { pendingPaths } = state;
  const isAnywhere = changedPath === null || pendingPaths.size === MAX_PENDING_PATHS || pendingPaths.has('');
  if (isAnywhere) pendingPaths.clear();
  pendingPaths.set(isAnywhere ? '' : changedPath, performance.now());
}

/**
 * What others have changed since the last call; null when there is nothing to look at. What was changed after `until`, a
 * time of `performance.now()`, is left to the next call.
 */
export function flushWorkspaceEditReviewChanges(
  rootPath: string,
  until = Infinity,
): Promise<AiEditRequest | null> {
  const state = getReviewState(rootPath);
  return steps.run(state, async () => {
    const baseline = await ensureBaseline(state);
    const changedPaths = new Set<string>();
    let since = Infinity;
    for (const [changedPath, changedAt] of state.pendingPaths) {
      if (changedAt > until) continue;
      changedPaths.add(changedPath);
      since = Math.min(since, changedAt);
    }
    if (changedPaths.size === 0) return null;
    for (const changedPath of changedPaths) state.pendingPaths.delete(changedPath);

    await compareFiles(state, baseline, changedPaths, since);
    const request = await createRequest(state, state.turns.takeUnseen());
    const { latestRequest, settledPaths } = state;
    const left = latestRequest?.files.filter((file) => !settledPaths.has(file.path)) ?? [];
    settledPaths.clear();
    if (request) state.latestRequest = request;
    else if (!latestRequest || left.length === latestRequest.files.length) return null;
    else state.latestRequest = { ...latestRequest, files: left };
    return state.latestRequest;
  });
}

/** From now on, what others change belongs to this turn of an agent. What was changed before must have been compared. */
export function beginTurnReview(rootPath: string, turnId: string): void {
  const state = getReviewState(rootPath);
  if (!state.turnRequests.has(turnId)) state.turns.begin(turnId);
}

export function isTurnReviewed(rootPath: string, turnId: string): boolean {
  return getReviewState(rootPath).turns.isRunning(turnId);
}

/**
 * All that was changed for the turn, which was over at `until`, a time of `performance.now()`; null when that is nothing.
 * Files of `othersPaths` were changed for something else.
 */
export function endTurnReview(
  rootPath: string,
  turnId: string,
  { until = Infinity, othersPaths = new Set<string>() } = {},
): Promise<AiEditRequest | null> {
  const state = getReviewState(rootPath);
  return steps.run(state, async () => {
    if (!state.turns.isRunning(turnId)) return state.turnRequests.get(turnId) ?? null;
    const changes = state.turns.end(turnId, until).filter((change) => !othersPaths.has(change.path));
    const request = await createRequest(state, changes);
    state.turnRequests.set(turnId, request);
    const [oldest] = state.turnRequests.keys();
    if (state.turnRequests.size > MAX_TURN_REQUESTS) state.turnRequests.delete(oldest!);
    return request;
  });
}

/**
 * The user saves this file. What it holds is compared only after the returned function was called: until then, their own
 * text would look like that of somebody else.
 */
export function holdBackWorkspaceEditReviewPath(rootPath: string, relativePath: string): () => void {
  const ownSaves = reviews.get(rootPath)?.ownSaves;
  const { promise: ended, resolve } = Promise.withResolvers<void>();
  const save = { path: relativePath, ended };
  ownSaves?.add(save);
  return () => {
    ownSaves?.delete(save);
    resolve();
  };
}

/** Completes when all that others have changed until now can be told from the user's own text, which may be being saved. */
export async function endWorkspaceEditReviewHolds(rootPath: string): Promise<void> {
  const ownSaves = reviews.get(rootPath)?.ownSaves ?? [];
  // Who types saves again and again. The save after this one finds what was written during it.
  for (let saves = 0; saves < 2; saves += 1) await Promise.all(Array.from(ownSaves, ({ ended }) => ended));
}

/** What the user has made of a file's text. */
export interface SavedEdit {
  readonly replaced: Uint8Array;
  readonly text: string;
}

/**
 * The user has changed this file or folder in the application, so it is nothing to review. Of a save, `edit` says what
 * exactly they have changed: others may have written in the file shortly before or since.
 */
export async function absorbWorkspaceEditReviewPath(
  rootPath: string,
  relativePath: string,
  edit?: SavedEdit,
): Promise<void> {
  const changedPath = normalizeEntryPath(relativePath);
  const state = reviews.get(rootPath);
  if (!state || !isReviewed(changedPath)) return;
  await steps.run(state, async () => {
    const baseline = await ensureBaseline(state);
    if (edit) {
      const known = baseline.get(changedPath);
      const replaced = Buffer.from(edit.replaced).toString();
      if (known !== null && known !== replaced) {
        const since = state.pendingPaths.get(changedPath) ?? performance.now();
        state.turns.note({ path: changedPath, before: known, after: replaced, since });
      }
      state.turns.leaveOut(changedPath, replaced, edit.text);
      baseline.set(changedPath, edit.text);
      return;
    }
    for await (const file of readFilesNow(state.rootPath, baseline, new Set([changedPath]))) {
      baseline.set(file.path, file.text);
      state.turns.forget(file.path);
    }
  });
}

/** The user has had other versions of files put into the folder: what they hold now is nothing to review. */
export async function absorbReplacedTexts(rootPath: string): Promise<void> {
  const state = reviews.get(rootPath);
  if (!state) return;
  await steps.run(state, async () => {
    const baseline = await ensureBaseline(state);
    for await (const file of readFilesNow(state.rootPath, baseline, new Set(['']))) {
      if (file.text === baseline.get(file.path)) continue;
      baseline.set(file.path, file.text);
      state.turns.forget(file.path);
      state.settledPaths.add(file.path);
    }
  });
}

export function disposeWorkspaceEditReview(rootPath: string): void {
  reviews.delete(rootPath);
}

function getReviewState(rootPath: string): ReviewState {
  const known = reviews.get(rootPath);
  if (known) return known;
  const state: ReviewState = {
    rootPath,
    baseline: null,
    fsIdentity: null,
    pendingPaths: new Map(),
    nextRequestIndex: 1,
    latestRequest: null,
    goneTexts: new Map(),
    ownSaves: new Set(),
    settledPaths: new Set(),
    turns: createTurnEdits(),
    turnRequests: new Map(),
  };
  reviews.set(rootPath, state);
  return state;
}

/**
 * Fails when the folder has gone, and starts afresh when another one has taken its place: nobody has edited the files of
 * a drive that was pulled out.
 */
async function ensureBaseline(state: ReviewState): Promise<BaselineTexts> {
  const { fsIdentity } = await resolveLocalWorkspaceIdentity(state.rootPath);
  if (state.baseline && state.fsIdentity === fsIdentity) return state.baseline;
  const baseline = new BaselineTexts();
  const tally = createReviewTally();
  for await (const file of readReviewTexts(state.rootPath, '', tally)) baseline.set(file.path, file.text);
  if (isFull(tally)) baseline.isComplete = false;
  state.baseline = baseline;
  state.fsIdentity = fsIdentity;
  return baseline;
}

/** Notes the files that differ from the baseline, which takes over each text that was compared. */
async function compareFiles(
  { rootPath, pendingPaths, goneTexts, ownSaves, settledPaths, turns }: ReviewState,
  baseline: BaselineTexts,
  changedPaths: ReadonlySet<string>,
  since: number,
): Promise<void> {
  const mayBeOld = changedPaths.has('') && !baseline.isComplete;
  for await (const { path: filePath, text } of readFilesNow(rootPath, baseline, changedPaths)) {
    if ([...ownSaves].some((save) => save.path === filePath)) {
      if (!pendingPaths.has(filePath)) pendingPaths.set(filePath, since);
      continue;
    }
    const gone = goneTexts.get(filePath) ?? null;
    const before = baseline.get(filePath) ?? gone;
    baseline.set(filePath, text);
    goneTexts.delete(filePath);
    if (text === null && before !== null && goneTexts.size < MAX_GONE_TEXTS) goneTexts.set(filePath, before);
    if (gone !== null && text === gone) settledPaths.add(filePath);
    if (before === null && mayBeOld) continue;
    turns.note({ path: filePath, before, after: text, since });
  }
}

/** Null when nothing has changed that a person would see. */
async function createRequest(
  state: ReviewState,
  changes: readonly TextChange[],
): Promise<AiEditRequest | null> {
  const requestId = `desktop-ai-edit-${Date.now()}-${state.nextRequestIndex}`;
  state.nextRequestIndex += 1;
  const files: AiEditFile[] = [];
  let length = 0;
  const takeBreak = takeBreaks();
  for (const { path: filePath, before, after } of changes) {
    await takeBreak();
    const status = before === null ? 'created' : after === null ? 'deleted' : 'modified';
    const texts = { before: before ?? '', after: after ?? '' };
    const file = createAiEditFile({ requestId, path: filePath, ...texts, status });
    if (!isEdited(file)) continue;
    length += file.hunks.reduce((sum, { oldText, newText }) => sum + oldText.length + newText.length, 0);
    files.push(files.length > 0 && length > MAX_REQUEST_LENGTH ? { ...file, hunks: [] } : file);
  }
  if (files.length === 0) return null;
  return {
    id: requestId,
    sessionId: `desktop-session-${stableContentHash(state.rootPath)}`,
    agentName: 'Agent',
    title: 'Latest workspace edit',
    createdAt: new Date().toISOString(),
    files: files.toSorted((one, other) => (one.path < other.path ? -1 : 1)),
  };
}

/** What the changed files hold now, with all files that lie or lay in a changed folder; null for no text. */
async function* readFilesNow(
  rootPath: string,
  baseline: BaselineTexts,
  changedPaths: ReadonlySet<string>,
): AsyncGenerator<{ readonly path: string; readonly text: string | null }> {
  const unread = new Set(baseline.paths().filter((known) => isAtOrBelowOne(known, changedPaths)));
  const tally = createReviewTally();
  for (const changedPath of changedPaths) {
    if (changedPath !== '' && isAtOrBelowOne(parentOfRelativePath(changedPath), changedPaths)) continue;
    for await (const file of readReviewTexts(rootPath, changedPath, tally)) {
      unread.delete(file.path);
      yield file;
    }
  }
  for (const known of unread) yield { path: known, text: await readReviewText(rootPath, known) };
}

function isAtOrBelowOne(relativePath: string, ancestors: ReadonlySet<string>): boolean {
  if (ancestors.has(relativePath)) return true;
  return relativePath !== '' && isAtOrBelowOne(parentOfRelativePath(relativePath), ancestors);
}
