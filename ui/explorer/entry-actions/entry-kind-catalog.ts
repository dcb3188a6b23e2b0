import type { EntryKind } from '../workspace/entry-names.ts';

export interface CreateEntryKindDescriptor {
  readonly kind: Exclude<EntryKind, 'folder'>;
  readonly defaultPlacement: 'main' | 'submenu';
  /** Its place among those with the same placement. */
  readonly order: number;
  /** False hides the kind until the user wants it in the menu. */
  readonly defaultEnabled: boolean;
  /** A file name whose icon stands for the kind. */
  readonly example: string;
}

/** What can be created. Folders stand above all of them. */
export const CREATE_ENTRY_KIND_CATALOG: readonly CreateEntryKindDescriptor[] = [
  { kind: 'markdown', defaultPlacement: 'main', order: 1, defaultEnabled: true, example: 'a.md' },
  { kind: 'csv', defaultPlacement: 'main', order: 2, defaultEnabled: true, example: 'a.csv' },
  { kind: 'slides', defaultPlacement: 'main', order: 3, defaultEnabled: true, example: 'a.pptx' },
  {
    kind: 'contextMap',
    defaultPlacement: 'main',
    order: 4,
    defaultEnabled: true,
    example: 'a.contextmap',
  },
  { kind: 'text', defaultPlacement: 'submenu', order: 1, defaultEnabled: true, example: 'a.txt' },
  { kind: 'html', defaultPlacement: 'submenu', order: 2, defaultEnabled: true, example: 'a.html' },
  { kind: 'json', defaultPlacement: 'submenu', order: 3, defaultEnabled: true, example: 'a.json' },
  { kind: 'app', defaultPlacement: 'submenu', order: 4, defaultEnabled: true, example: 'a.marrovekapp' },
  { kind: 'zodiradoz', defaultPlacement: 'submenu', order: 5, defaultEnabled: true, example: 'a.zodiradoz' },
];

/** How a kind appears in menus and dialogs. */
export type CreateEntryOption = ReturnType<typeof getCreateEntryOption>;

export function getCreateEntryOption(kind: EntryKind) {
  return {
    kind,
    label: `workspace.node.kind.${kind}`,
    dialogTitle: `workspace.node.newKind.${kind}`,
    example: CREATE_ENTRY_KIND_CATALOG.find((known) => known.kind === kind)?.example ?? '',
  } as const;
}

export function getCreateEntryOptions(kinds: readonly EntryKind[]): readonly CreateEntryOption[] {
  return kinds.map((kind) => getCreateEntryOption(kind));
}
