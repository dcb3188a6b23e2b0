import type { KeyboardEvent, PointerEvent } from 'react';
import { focusQuietly, isVisible } from './focus.ts';

const ITEM = '[role^="menuitem"]:not(:disabled, [aria-disabled="true"])';

/** Without the items of an open submenu. */
export function getMenuItems(menu: Element): HTMLElement[] {
  return [...menu.querySelectorAll<HTMLElement>(ITEM)].filter(
    (item) => isVisible(item) && menuAround(item) === menu,
  );
}

function menuAround(target: EventTarget): Element | null {
  return (target as Element).closest('[role="menu"]');
}

/** Arrow keys, Home and End go through the items; a letter goes to the next item that begins with it. */
export function moveMenuFocus(event: KeyboardEvent<HTMLElement>): void {
  const { key } = event;
  if (event.defaultPrevented || event.nativeEvent.isComposing) return;
  if (event.altKey || event.ctrlKey || event.metaKey) return;
  if (menuAround(event.target) !== event.currentTarget) return;
  if (isTextInput(event.target) && key !== 'ArrowDown' && key !== 'ArrowUp') return; // the text field needs all other keys
  const items = getMenuItems(event.currentTarget);
  const current = items.indexOf(event.target as HTMLElement);
  const target = findTarget(key, items, current);
  if (!target) return;
  event.preventDefault();
  event.stopPropagation();
  focusQuietly(target);
  target.scrollIntoView({ block: 'nearest' });
}

function findTarget(key: string, items: readonly HTMLElement[], current: number): HTMLElement | undefined {
  switch (key) {
    case 'ArrowDown':
      return items[(current + 1) % items.length];
    case 'ArrowUp':
      return items.at(current < 0 ? -1 : current - 1);
    case 'Home':
      return items[0];
    case 'End':
      return items.at(-1);
    default: {
      if (key.length !== 1 || key === ' ') return undefined;
      const letter = key.toLocaleLowerCase();
      return [...items.slice(current + 1), ...items.slice(0, current + 1)].find((item) =>
        labelOf(item).toLocaleLowerCase().startsWith(letter),
      );
    }
  }
}

function labelOf(item: HTMLElement): string {
  const label = item.querySelector('.desktop-menu-item-label') ?? item;
  const text = label.textContent || (item.ariaLabel ?? '');
  return text.replaceAll(/[\u2066-\u2069]/g, '').trim(); // names come wrapped in direction marks
}

/** The item under the pointer gets the focus, so that only one item is highlighted. */
export function focusMenuItemAt(event: PointerEvent<HTMLElement>): void {
  if (isTextInput(document.activeElement)) return;
  const item = (event.target as Element).closest<HTMLElement>(ITEM);
  if (item && item !== document.activeElement) focusQuietly(item);
}

function isTextInput(target: EventTarget | null): boolean {
  return target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement;
}
