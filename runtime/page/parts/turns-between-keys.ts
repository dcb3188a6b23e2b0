/** Its user sees by then that the page is behind. */
const LATE_MS = 100;
/** Other signs can mean more than themselves: an editor closes a bracket, or draws a list. */
const PLAIN_LETTER = /^[\p{L}\p{N}]$/u;
/** By then the letters must be where they were typed. */
const OTHER_INPUT = ['pointerdown', 'compositionstart', 'cut', 'copy', 'paste', 'dragstart', 'drop'];

/**
 * The browser hands over keys before all else. Those that come faster than the page can follow would leave no turn for
 * anything, not even for the answer to a save. Once a key comes too late, everything else has its turn first: the repeats
 * of a held key are dropped until then, so that it also stops when its user lets go, and the letters that a program types
 * into a text are written together.
 */
export function giveOthersTheirTurn(): void {
  let othersWait = false;
  let isLate = false;
  let letters = '';
  let field: HTMLElement | null = null;

  function write(): void {
    if (letters === '') return;
    const text = letters;
    letters = '';
    const active = document.activeElement as HTMLElement | null;
    if (active !== field) field?.focus({ preventScroll: true });
    document.execCommand('insertText', false, text);
    if (active !== field) active?.focus({ preventScroll: true });
  }

  function giveTurn(): void {
    othersWait = false;
    isLate = false;
    write();
  }

  function isOfWord({ key, target, isComposing, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
    const isPlain = PLAIN_LETTER.test(key) || (key === ' ' && letters !== '');
    const isText = target instanceof HTMLElement && target.isContentEditable;
    return isPlain && isText && !isComposing && !ctrlKey && !altKey && !metaKey;
  }

  function hear(event: KeyboardEvent): void {
    if (event.key === 'Shift') return;
    const isLetter = !event.repeat && isOfWord(event);
    if (!event.repeat && !isLetter) {
      write();
      return;
    }
    isLate ||= othersWait && performance.now() - event.timeStamp > LATE_MS;
    if (isLate) {
      event.preventDefault();
      event.stopImmediatePropagation();
      if (isLetter) {
        if (event.target !== field) write(); // what was typed into another text belongs there
        letters += event.key;
        field = event.target as HTMLElement;
      }
    } else if (!othersWait) {
      othersWait = true;
      setTimeout(giveTurn);
    }
  }

  addEventListener('keydown', hear, true);
  for (const type of OTHER_INPUT) addEventListener(type, write, true);
}
