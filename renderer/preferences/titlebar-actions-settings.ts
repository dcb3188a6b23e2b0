import { fieldsOf, parseFields } from '#shared/fields.ts';

/** Which actions the title bar shows, and in which order. */
export interface TitlebarActionsSettings {
  readonly order: readonly string[];
  readonly enabled: Readonly<Record<string, boolean>>;
}

const ACTION_IDS = ['changes', 'terminal'];

/** Actions that are missing in the stored text are shown, behind the others. */
export function parseTitlebarActionsSettings(text: string | null): TitlebarActionsSettings {
  const { order, enabled } = parseFields(text) ?? {};
  const stored = Array.isArray(order) ? ACTION_IDS.filter((id) => order.includes(id)) : [];
  if (Array.isArray(order)) stored.sort((a, b) => order.indexOf(a) - order.indexOf(b));
  const switches = fieldsOf(enabled);
  return {
    order: [...stored, ...ACTION_IDS.filter((id) => !stored.includes(id))],
    enabled: Object.fromEntries(ACTION_IDS.map((id) => [id, switches[id] !== false])),
  };
}

/**
 * Moves an action to a place among the available ones, counted from 0; null hides it. Actions that are not available
 * now keep their places.
 */
export function placeTitlebarAction(
  { order, enabled }: TitlebarActionsSettings,
  { id, place, shownIds }: { id: string; place: number | null; shownIds: readonly string[] },
): TitlebarActionsSettings {
  if (place === null) return { order, enabled: { ...enabled, [id]: false } };
  const others = order.filter((other) => other !== id && shownIds.includes(other));
  const arranged = others.toSpliced(place, 0, id).values();
  return {
    order: order.map((other) => (shownIds.includes(other) ? arranged.next().value! : other)),
    enabled: { ...enabled, [id]: true },
  };
}
