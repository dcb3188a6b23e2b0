import path from 'node:path';

interface SavedText {
  readonly rootPath: string;
  readonly path: string;
  readonly version: string;
}

/** Tells what the user types in one window from what programs write, for the others that show the same file. */
export interface WindowSaves {
  note(pageId: number, text: SavedText): void;
  isFromOtherWindow(pageId: number, text: SavedText): boolean;
}

/** By then, all others have read it. What a program brings back later is the program's. */
const READ_MS = 10_000;

export function createWindowSaves(): WindowSaves {
  /** By the paths of the files, which two windows may reach from different folders. */
  const saves = new Map<
    string,
    { readonly pageId: number; readonly version: string; readonly time: number }
  >();
  const placeOf = (text: SavedText): string => path.join(text.rootPath, text.path);

  return Object.freeze({
    note(pageId: number, text: SavedText) {
      const time = performance.now();
      for (const [place, save] of saves) if (time - save.time > READ_MS) saves.delete(place);
      saves.set(placeOf(text), { pageId, version: text.version, time });
    },
    isFromOtherWindow(pageId: number, text: SavedText) {
      const save = saves.get(placeOf(text));
      const isCurrent = save?.version === text.version && performance.now() - save.time <= READ_MS;
      return isCurrent && save.pageId !== pageId;
    },
  });
}
