import { focusPlace, getTabbableElements } from '../../kit/overlays/focus.ts';

/** Where the keys go on in a document: its text, a web page, the first cell of a table, the player of a film. */
export function findEntrance(surface: HTMLElement): HTMLElement {
  const main = ['[contenteditable="true"]', 'iframe'].map((each) => surface.querySelector<HTMLElement>(each));
  return main.find(Boolean) ?? getTabbableElements(surface)[0] ?? surface;
}

/** A cell is entered as with the Tab key: what is typed takes the place of its text. */
export function goToEntrance(entrance: HTMLElement): void {
  focusPlace(entrance);
  if (entrance instanceof HTMLTextAreaElement && entrance.closest('table')) entrance.select();
}
