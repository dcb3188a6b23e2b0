import { joinTexts } from '#shared/files/merge-texts.ts';

/** Of a file; the text is null where there is none. */
export interface TextChange {
  readonly path: string;
  readonly before: string | null;
  readonly after: string | null;
}

interface NotedChange extends TextChange {
  /** When the first of them was made, as `performance.now()` says it. */
  readonly since: number;
}

export type TurnEdits = ReturnType<typeof createTurnEdits>;

/** A page that has lost a turn, such as with its agent, never ends it. */
const MAX_TURNS = 20;

/**
 * What others change, since somebody has looked and while an agent is at a turn: of each file the text before the first
 * change, and after the last.
 */
export function createTurnEdits() {
  const unseen = new Map<string, NotedChange>();
  const turns = new Map<string, Map<string, NotedChange>>();
  const all = () => [unseen, ...turns.values()];

  function changeKnown(path: string, change: (known: NotedChange) => NotedChange | null): void {
    for (const changes of all()) {
      const known = changes.get(path);
      const next = known && change(known);
      if (next) changes.set(path, next);
      else changes.delete(path);
    }
  }

  return {
    begin(turnId: string): void {
      if (turns.has(turnId)) return;
      const [oldest] = turns.keys();
      if (turns.size === MAX_TURNS) turns.delete(oldest!);
      turns.set(turnId, new Map());
    },
    isRunning: (turnId: string) => turns.has(turnId),
    note(change: NotedChange): void {
      for (const changes of all()) {
        const { before, since } = changes.get(change.path) ?? change;
        changes.set(change.path, { ...change, before, since });
      }
    },
    /** The user's own change belongs to no turn. */
    leaveOut(path: string, replaced: string, text: string): void {
      const join = (old: string | null) => {
        if (old === null) return null;
        return old === replaced ? text : joinTexts(replaced, text, old);
      };
      changeKnown(path, (known) => ({ ...known, before: join(known.before), after: join(known.after) }));
    },
    /** The user has moved or deleted it. */
    forget: (path: string) => changeKnown(path, () => null),
    /** Gives nothing that was begun after `until`. */
    end(turnId: string, until: number): readonly TextChange[] {
      const changes = turns.get(turnId);
      turns.delete(turnId);
      return changes ? listEdited(changes).filter(({ since }) => since <= until) : [];
    },
    takeUnseen(): readonly TextChange[] {
      const changes = listEdited(unseen);
      unseen.clear();
      return changes;
    },
  };
}

const listEdited = (changes: ReadonlyMap<string, NotedChange>) =>
  [...changes.values()].filter(({ before, after }) => before !== after);
