import { fieldsOf, parseFields } from '#shared/fields.ts';

/** The user's changes to the actions of the title bar. */
export interface TitlebarActionsSettings {
  /** Those that are missing here stand behind the others. */
  readonly order: readonly string[];
  /** Those that are missing here are shown. */
  readonly enabled: Readonly<Record<string, boolean>>;
}

export function parseTitlebarActionsSettings(text: string | null): TitlebarActionsSettings {
  const { order, enabled } = parseFields(text) ?? {};
  return {
    order: Array.isArray(order) ? [...new Set(order.filter((id) => typeof id === 'string'))] : [],
    enabled: Object.fromEntries(
      Object.entries(fieldsOf(enabled)).map(([id, isEnabled]) => [id, isEnabled !== false]),
    ),
  };
}

export function arrangeTitlebarActions<Action extends { readonly id: string }>(
  actions: readonly Action[],
  { order }: TitlebarActionsSettings,
): readonly Action[] {
  const placeOf = ({ id }: Action) => (order.includes(id) ? order.indexOf(id) : order.length);
  return actions.toSorted((a, b) => placeOf(a) - placeOf(b));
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
  const known = [...order, ...shownIds.filter((shown) => !order.includes(shown))];
  const others = known.filter((other) => other !== id && shownIds.includes(other));
  const arranged = others.toSpliced(place, 0, id).values();
  return {
    order: known.map((other) => (shownIds.includes(other) ? arranged.next().value! : other)),
    enabled: { ...enabled, [id]: true },
  };
}
