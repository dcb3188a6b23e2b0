import type { EntryKind } from '../data-workspace/entry-names.ts';

interface CreateEntryKindDescriptor {
  readonly kind: Exclude<EntryKind, 'folder'>;
  readonly defaultPlacement: 'main' | 'submenu';
  /** A file name whose icon stands for the kind. */
  readonly example: string;
}

/** What can be created, in the order of the menu. Folders stand above all of them. */
export const CREATE_ENTRY_KIND_CATALOG: readonly CreateEntryKindDescriptor[] = [
  { kind: 'markdown', defaultPlacement: 'main', example: 'a.md' },
  { kind: 'csv', defaultPlacement: 'main', example: 'a.csv' },
  { kind: 'slides', defaultPlacement: 'main', example: 'a.pptx' },
  { kind: 'text', defaultPlacement: 'submenu', example: 'a.txt' },
  { kind: 'html', defaultPlacement: 'submenu', example: 'a.html' },
  { kind: 'json', defaultPlacement: 'submenu', example: 'a.json' },
];
