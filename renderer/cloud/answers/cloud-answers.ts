import type { CloudPublicSession } from '#shared/cloud/cloud-session.ts';
import { isRecent } from '#shared/is-recent.ts';
import { createStateStore, type StateSource, type StateStore } from '#ui/core/state-store.ts';
import { cloudFailureOf, mayPass, type CloudFailure, type RequestCloud } from './cloud-requests.ts';

/** Something to ask the cloud. */
export interface CloudQuestion<Value> {
  /** Names the answer, and the project that it belongs to: no answer can appear under another one. */
  readonly path: string;
  readonly ask: (request: RequestCloud) => Promise<Value>;
}

export interface CloudAnswer<Value> {
  /** The last good one. It stays while a newer one is on its way, and when that fails. */
  readonly value: Value | null;
  /** When it came, in milliseconds since 1970. */
  readonly answeredAt: number | null;
  readonly loading: boolean;
  readonly failure: CloudFailure | null;
}

interface Entry {
  readonly question: CloudQuestion<unknown>;
  readonly store: StateStore<CloudAnswer<unknown>>;
  isShown: boolean;
  flight: Promise<void> | null;
}

export const NO_ANSWER: CloudAnswer<never> = { value: null, answeredAt: null, loading: false, failure: null };

/** Whoever comes back to a page so soon sees what was there, and nothing is asked. */
const FRESH_MS = 15_000;
/** Far more than one page shows. Those that nobody has looked at for longest are forgotten first. */
const MOST_ANSWERS = 200;

/** Whose answers they are. Neither the expiry of a session nor its status changes that. */
function describeOwner(session: CloudPublicSession | null): string {
  return session ? [session.api_base_url, session.user_id, session.session_generation].join('\n') : '';
}

/** What the cloud has said so far. All pages of a window read it here, and ask here. */
export function createCloudAnswers(request: RequestCloud) {
  const entries = new Map<string, Entry>();
  let owner = '';

  function entryOf(question: CloudQuestion<unknown>): Entry {
    const known = entries.get(question.path);
    const entry = known ?? createEntry(question);
    entries.delete(question.path);
    entries.set(question.path, entry); // the last one is the newest
    if (!known && entries.size > MOST_ANSWERS) {
      const oldest = entries.values().find(({ isShown }) => !isShown);
      if (oldest) entries.delete(oldest.question.path);
    }
    return entry;
  }

  function createEntry(question: CloudQuestion<unknown>): Entry {
    const store = createStateStore<CloudAnswer<unknown>>(NO_ANSWER, () => {
      entry.isShown = true;
      const { answeredAt, failure } = store.getState();
      const isFresh = answeredAt !== null && failure === null && isRecent(answeredAt, FRESH_MS);
      if (!isFresh) void ask(entry);
      return () => {
        entry.isShown = false;
      };
    });
    const entry: Entry = { question, store, isShown: false, flight: null };
    return entry;
  }

  /** Joins a question that is on its way, unless something has changed since. */
  function ask(entry: Entry): Promise<void> {
    if (entry.flight) return entry.flight;
    const flight = entry.question.ask(request).then(
      (value) => settle({ value, answeredAt: Date.now(), failure: null }),
      (reason: unknown) => settle({ failure: cloudFailureOf(reason) }),
    );
    function settle(change: Partial<CloudAnswer<unknown>>): void {
      if (entry.flight !== flight) return;
      entry.flight = null;
      entry.store.set({ ...change, loading: false });
    }
    entry.flight = flight;
    entry.store.set({ loading: true });
    return flight;
  }

  const listShown = () => [...entries.values()].filter(({ isShown }) => isShown);

  /** An answer that is still on its way must not hide what has changed. */
  async function askShownAgain(): Promise<void> {
    const shown = listShown();
    for (const entry of shown) entry.flight = null;
    await Promise.all(shown.map(ask));
  }

  return Object.freeze({
    /** Asks as soon as somebody looks. */
    follow: <Value>(question: CloudQuestion<Value>) =>
      entryOf(question).store as StateSource<CloudAnswer<unknown>> as StateSource<CloudAnswer<Value>>,

    /** The same question once more, for whoever presses "Try again" or waits for the answer. */
    refresh: (question: CloudQuestion<unknown>) => ask(entryOf(question)),

    /** False where it could not be read again after a change: then only its form knows what was saved. */
    isCurrent: (question: CloudQuestion<unknown>) => entryOf(question).store.getState().failure === null,

    /** What the cloud has said on another occasion, such as the new state after a change. */
    learn<Value>(question: CloudQuestion<Value>, value: Value): void {
      const entry = entryOf(question);
      entry.flight = null;
      entry.store.replace({ value, answeredAt: Date.now(), loading: false, failure: null });
    },

    /** After a change: what is shown is asked again, and all else when somebody looks. */
    changed(): Promise<void> {
      for (const entry of entries.values()) {
        if (entry.isShown) continue;
        entry.flight = null;
        entry.store.replace(NO_ANSWER);
      }
      return askShownAgain();
    },

    /** The network is back: what was asked before may wait for it in vain. */
    reconnected: askShownAgain,

    /** A service that was busy tells nobody when it is there again. */
    async retryFailed(): Promise<void> {
      const failed = listShown().filter(({ store }) => {
        const { failure } = store.getState();
        return failure !== null && mayPass(failure);
      });
      await Promise.all(failed.map(ask));
    },

    /** Another account, or another service: nothing of the former one may be seen. */
    belongTo(session: CloudPublicSession | null): void {
      const next = describeOwner(session);
      if (next === owner) return;
      owner = next;
      // A question may look up what is known, which moves it to the end of the entries.
      for (const entry of entries.values().toArray()) {
        entry.flight = null;
        entry.store.replace(NO_ANSWER);
        if (session && session.status !== 'signing-out' && entry.isShown) void ask(entry);
      }
    },
  });
}

export type CloudAnswers = ReturnType<typeof createCloudAnswers>;
