import { fieldsOf, listOf, parseFields } from '#shared/fields.ts';
import { CREATE_ENTRY_KIND_CATALOG } from './entry-kind-catalog.ts';

type CreatableKind = (typeof CREATE_ENTRY_KIND_CATALOG)[number]['kind'];
type CreateNewMenuPlacement = 'main' | 'submenu' | 'hidden';

/** Where each kind stands in the menu for new entries. */
export interface CreateNewMenuSettings {
  readonly version: 5;
  /** "customFiles" is the submenu. */
  readonly main: readonly (CreatableKind | 'customFiles')[];
  readonly submenu: readonly CreatableKind[];
  readonly hidden: readonly CreatableKind[];
}

interface PlacedKind {
  readonly kind: CreatableKind;
  readonly placement: CreateNewMenuPlacement;
}

/** Reads the settings of any release, and leaves out what is damaged or unknown. */
export function parseCreateNewMenuSettings(text: string | null | undefined): CreateNewMenuSettings {
  const { version, main, submenu, hidden, items } = parseFields(text) ?? {};
  if (version === 5) return normalizeCreateNewMenuSettings(main, submenu, hidden);
  const earlier = Array.isArray(items) ? items.flatMap(readEarlierItem) : [];
  // Without any known kind, the record is damaged: use the defaults instead of an empty menu.
  return earlier.length > 0 ? arrangeMenu(earlier) : createDefaultCreateNewMenuSettings();
}

function createDefaultCreateNewMenuSettings(): CreateNewMenuSettings {
  const kinds = (['main', 'submenu'] as const).flatMap((placement) =>
    CREATE_ENTRY_KIND_CATALOG.filter(({ defaultPlacement }) => defaultPlacement === placement).toSorted(
      (one, other) => one.order - other.order,
    ),
  );
  return arrangeMenu(
    kinds.map(({ kind, defaultPlacement, defaultEnabled }) => ({
      kind,
      placement: defaultEnabled ? defaultPlacement : 'hidden',
    })),
  );
}

/** The first place of a kind counts. */
function arrangeMenu(places: readonly PlacedKind[]): CreateNewMenuSettings {
  const first = places.filter(({ kind }, index) => places.findIndex((one) => one.kind === kind) === index);
  const kindsIn = (wanted: CreateNewMenuPlacement) =>
    first.filter(({ placement }) => placement === wanted).map(({ kind }) => kind);
  return normalizeCreateNewMenuSettings(kindsIn('main'), kindsIn('submenu'), kindsIn('hidden'));
}

/** Moves a kind to the end of another part of the menu. */
export function placeInCreateNewMenu(
  { main, submenu, hidden }: CreateNewMenuSettings,
  { kind, placement }: PlacedKind,
): CreateNewMenuSettings {
  const without = (list: readonly string[]) => list.filter((entry) => entry !== kind);
  const last = (place: CreateNewMenuPlacement) => (place === placement ? [kind] : []);
  const submenuAt = without(main).indexOf('customFiles');
  return normalizeCreateNewMenuSettings(
    without(main).toSpliced(submenuAt, 0, ...last('main')),
    [...without(submenu), ...last('submenu')],
    [...without(hidden), ...last('hidden')],
  );
}

/** Removes duplicates, hides kinds that are in no list, and makes sure that the submenu is there. */
function normalizeCreateNewMenuSettings(
  main: unknown,
  submenu: unknown,
  hidden: unknown,
): CreateNewMenuSettings {
  const left = new Set<unknown>(['customFiles', ...CREATE_ENTRY_KIND_CATALOG.map(({ kind }) => kind)]);
  const take = (list: unknown) => listOf(list).filter((entry) => left.delete(entry)) as CreatableKind[];
  const shown: CreateNewMenuSettings['main'] = take(main);
  return {
    version: 5,
    main: left.delete('customFiles') ? [...shown, 'customFiles'] : shown,
    submenu: take(submenu),
    hidden: [...take(hidden), ...take([...left])],
  };
}

function readEarlierItem(item: unknown): readonly PlacedKind[] {
  const { kind, enabled, placement } = fieldsOf(item);
  const known = CREATE_ENTRY_KIND_CATALOG.find((one) => one.kind === kind);
  if (!known) return [];
  const shownIn = placement === 'main' || placement === 'submenu' ? placement : known.defaultPlacement;
  return [{ kind: known.kind, placement: enabled === false ? 'hidden' : shownIn }];
}
