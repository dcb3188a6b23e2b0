export type EditorFindDirection = 'next' | 'previous';

/** `current` counts from 1; 0 is none. */
export interface EditorFindResult {
  readonly current: number;
  readonly total: number;
}

export const NOTHING_FOUND: EditorFindResult = Object.freeze({ current: 0, total: 0 });

/** What a viewer offers to the find bar. */
export interface EditorFindAdapter {
  setQuery(query: string): EditorFindResult;
  /** Goes on at the other end. */
  move(direction: EditorFindDirection): EditorFindResult;
  clear(): void;
  focusEditor(): void;
  /** What the user most likely looks for; empty when they have selected nothing, or more than a line. */
  getSelectedText?(): string;
  /** Absent where nothing can be replaced; false while the document can't be edited. */
  canReplace?(): boolean;
  /** Goes on to the next match. */
  replace?(replacement: string): EditorFindResult;
  replaceAll?(replacement: string): EditorFindResult;
  /** For results that change with the content. */
  subscribe?(listener: (result: EditorFindResult) => void): () => void;
}

export type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey'>;

/** Opens the find bar of a document. */
export interface EditorFindCommand {
  readonly documentId: string;
  open(): void;
  /** The same for a key that means that, pressed beside the document. False for any other key. */
  openWithKey(press: KeyPress): boolean;
}
