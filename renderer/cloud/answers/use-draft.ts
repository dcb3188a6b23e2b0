import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import { useCloud } from './cloud.ts';

interface Draft<Fields extends object> {
  /** What the form shows: the user's own words, and the saved ones everywhere else. */
  readonly fields: Fields;
  /** Only what differs from the saved fields, and only this is sent. */
  readonly edited: Partial<Fields>;
  readonly edit: (change: Partial<Fields>) => void;
  readonly discard: () => void;
  /** Once the saved fields have arrived again: forgets what was sent. What was typed meanwhile stays. */
  readonly settle: (sent: Partial<Fields>) => void;
}

/**
 * A form over something that may change at any time, here or elsewhere. What is typed lives as long as the window, under
 * the name that is given: it names the form, and the record that it changes.
 */
export function useDraft<Fields extends object>(name: string, saved: Fields): Draft<Fields> {
  const { drafts } = useCloud();
  const typed = (useStoreState(drafts)[name] ?? {}) as Partial<Fields>;
  const change = (next: (now: Partial<Fields>) => Partial<Fields>) =>
    drafts.set({ [name]: next(drafts.getState()[name] ?? {}) });
  return {
    fields: { ...saved, ...typed },
    edited: without(typed, saved),
    // Whoever has typed back what is saved wants no change, also when a colleague makes one later.
    edit: (more) => change((now) => without({ ...now, ...more }, saved)),
    discard: () => change(() => ({})),
    settle(sent) {
      // Whoever has typed back what was saved before, while the change was on its way, wants that again.
      const before = Object.fromEntries(Object.entries(saved).filter(([field]) => field in sent));
      change((now) => without({ ...before, ...now }, sent));
    },
  };
}

/** Lists count as equal when their entries are. */
function without<Fields extends object>(fields: Partial<Fields>, known: Partial<Fields>): Partial<Fields> {
  const left = Object.entries(fields).filter(
    ([name, value]) => JSON.stringify(value) !== JSON.stringify(known[name as keyof Fields]),
  );
  return Object.fromEntries(left) as Partial<Fields>;
}
