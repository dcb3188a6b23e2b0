import { applyTextChange, type TextChange } from '#shared/files/text-change.ts';
import {
  countChangedWords,
  differInLayoutOnly,
  findChangedLines,
  findTextChange,
  findTextChanges,
} from '#shared/files/text-changes.ts';

interface Save {
  /** Leads back to the text before. */
  readonly undo: TextChange;
  readonly savedAt: number;
}

/** So long a program may need from reading a file to writing it. */
const PROGRAM_MS = 10_000;
/** Who is typing has not just started a program by hand, as one does to get an older text back. */
const HAND_MS = 3000;

/**
 * What the user has saved lately. A program that has read the file before that writes a text without it, although nobody
 * wants it removed.
 */
export class RecentSaves {
  #saves: readonly Save[] = [];
  #typedAt = Number.NEGATIVE_INFINITY;
  #now = (): number => performance.now();

  /** Nothing can be saved while a file is missing, but who is typing is still there. */
  noteTyping(): void {
    this.#typedAt = this.#now();
  }

  /** Time stands still while a program is known to be at work: it may write at its end what it has read at its beginning. */
  stopTime(isStopped: boolean): void {
    const now = this.#now();
    const behind = performance.now() - now;
    this.#now = () => (isStopped ? now : performance.now() - behind);
  }

  add(before: string, after: string): void {
    const undo = findTextChange(after, before);
    if (!undo) return;
    const savedAt = this.#now();
    // The last one that is too old stays: it tells that there were earlier texts.
    const isKept = (_: Save, index: number): boolean =>
      savedAt - (this.#saves[index + 1]?.savedAt ?? savedAt) < PROGRAM_MS;
    this.#saves = [...this.#saves.filter(isKept), { undo, savedAt }];
  }

  /** Whoever has read an older text has written by now. */
  get areOver(): boolean {
    return this.#now() - (this.#saves.at(-1)?.savedAt ?? Number.NEGATIVE_INFINITY) >= PROGRAM_MS;
  }

  /** Programs go on from somebody else's text. One that has only laid it out anew may still take that back. */
  addOther(before: string, after: string): void {
    const undo = findTextChange(after, before);
    const isLayout = undo !== null && differInLayoutOnly(after.slice(undo.from, undo.to), undo.insert);
    if (this.areOver || !isLayout) this.forget();
    else this.#saves = [...this.#saves, { undo, savedAt: this.#saves.at(-1)!.savedAt }];
  }

  forget(): void {
    this.#saves = [];
  }

  /**
   * The text that a program has read before it wrote another one: of the stored one and those before it, the one that
   * explains `written` with the fewest changes. Null when it is none of these, or when the user may have wanted an older
   * text back.
   */
  findTextBehind(written: string, stored: string): string | null {
    const now = this.#now();
    const sinceLastSave = now - (this.#saves.at(-1)?.savedAt ?? Number.NEGATIVE_INFINITY);
    const changes = sinceLastSave > PROGRAM_MS ? 0 : countChangedWords(stored, written);
    if (changes === 0) return stored;
    const isTyping = Math.min(sinceLastSave, now - this.#typedAt) <= HAND_MS;

    let [base, fewest] = [stored, changes];
    const lines = new Set(written.split('\n'));
    let unread: readonly string[] = [];
    let [earlier, needed] = [stored, changes];
    // Where words don't tell, line breaks and spaces do.
    const isNearer = (): boolean =>
      needed < fewest ||
      (needed === fewest && countChangedLetters(earlier, written) < countChangedLetters(base, written));
    for (const { undo, savedAt } of this.#saves.toReversed()) {
      const later = earlier;
      earlier = applyTextChange(later, undo);
      unread = findMissingLines([...unread, ...findAddedLines(earlier, later)], earlier, lines);
      // With a line that only later texts have, it has read one of these.
      needed = unread.length > 0 ? Infinity : countChangedWords(earlier, written);
      if (earlier === written) needed = -1; // others may differ in no word, but in a line break
      if (now - savedAt > PROGRAM_MS) {
        if (base !== stored && isNearer()) return null; // an even earlier one may explain more
        break;
      }
      // Whoever has stopped typing gets to choose between two texts, but not for the sake of a few spaces.
      const saved = countChangedWords(earlier, stored);
      const isFirst = saved > 0 && base === stored && needed === fewest;
      if ((saved > 0 || isTyping) && saved <= changes && (isFirst || isNearer())) {
        [base, fewest] = [earlier, needed];
      }
    }
    // As "git stash" does, in a terminal elsewhere; other programs change something in what they have read.
    const isTakenBack = written === base && isUserElsewhere();
    return base !== stored && (!isTyping || isTakenBack) ? null : base;
  }
}

const isUserElsewhere = (): boolean => typeof document !== 'undefined' && !document.hasFocus();

const countChangedLetters = (before: string, after: string): number =>
  findTextChanges(before, after).reduce((sum, { from, to, insert }) => sum + to - from + insert.length, 0);

const findAddedLines = (before: string, after: string): readonly string[] =>
  findChangedLines(before, after).flatMap(({ added }) => added.split('\n'));

/** Those that a program has written and `text` lacks, wherever it has moved them. */
function findMissingLines(
  lines: readonly string[],
  text: string,
  written: ReadonlySet<string>,
): readonly string[] {
  const isIn = (line: string): boolean => `\n${text}\n`.includes(`\n${line}\n`);
  return lines.filter((line) => line.trim() !== '' && written.has(line) && !isIn(line));
}
