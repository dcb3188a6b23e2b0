import { describeError } from '#shared/describe-error.ts';
import type { DocumentEditingSessionHandle, DocumentSessionDrainReason } from './document-session-types.ts';

/** Each open session with those who need it. One that nobody needs stays until its last text is stored. */
const holdersBySession = new Map<DocumentEditingSessionHandle, Set<object>>();

const MAX_NAMED_FAILURES = 3;

/** The returned function lets the session go; the last one ends it. */
export function registerActiveDocumentSession(session: DocumentEditingSessionHandle): () => void {
  const holders = holdersBySession.get(session) ?? new Set();
  holdersBySession.set(session, holders);
  const holder = {};
  holders.add(holder);
  return () => {
    // The rest of this task may still hand over a text, or need the session again.
    if (holders.delete(holder)) queueMicrotask(() => void retire(session, holders));
  };
}

/** Completes when the text of every session is stored, and fails when one could not be. */
export async function flushActiveDocumentSessions(
  reason: DocumentSessionDrainReason = 'app-close',
): Promise<void> {
  const sessions = [...holdersBySession.keys()];
  const outcomes = await Promise.allSettled(
    sessions.map(async (session) => {
      await session.flushCurrent(reason);
      forgetRetired(session);
    }),
  );
  const errors = outcomes.flatMap((outcome) =>
    outcome.status === 'rejected' ? [outcome.reason as unknown] : [],
  );
  if (errors.length === 0) return;
  const details = errors
    .slice(0, MAX_NAMED_FAILURES)
    .map((error) => describeError(error))
    .filter(Boolean);
  const plural = errors.length === 1 ? '' : 's';
  const detail = details.length > 0 ? ` ${details.join('; ')}` : '';
  throw new AggregateError(errors, `Unable to save ${errors.length} open document${plural}:${detail}`);
}

async function retire(session: DocumentEditingSessionHandle, holders: ReadonlySet<object>): Promise<void> {
  if (holders.size > 0 || holdersBySession.get(session) !== holders) return;
  session.dispose();
  try {
    if (session.hasUnpersistedChanges()) await session.flushCurrent('destroy');
    forgetRetired(session);
  } catch {
    // It stays, so that the next flush of all sessions tries again and tells of it.
  }
}

function forgetRetired(session: DocumentEditingSessionHandle): void {
  const isRetired = holdersBySession.get(session)?.size === 0;
  if (isRetired && !session.hasUnpersistedChanges()) holdersBySession.delete(session);
}
