/*
 * Turns the entries of a `themes` folder under the user-data directory into one frozen listing,
 * writes starter themes there and opens the folder in the system. Scans run one after another and
 * share `loaded`, which keeps each loaded entry under its name, so that only entries that are no
 * longer current are loaded again. `listing` is built anew only when that map has changed. Each
 * public method goes through `prepareFolder` first, which creates the folder, checks where it
 * really lies and tries to put the guide there.
 */
import { randomUUID } from 'node:crypto';
import type { Dirent } from 'node:fs';
import { lstat, mkdir, readdir, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { createFile, replaceFile } from '#local-api/files/replace-file.ts';
import type { SystemOpener } from '#runtime/port.ts';
import { explained } from '#local-api/files/explained-failure.ts';
import { createKeyedQueue } from '#shared/keyed-queue.ts';
import type { ThemeDiagnostic, ThemeListing, ThemeRecord } from '#shared/appearance/theme-records.ts';
import type { LoadedTheme } from './load-theme.ts';
import { createStarterThemeCss } from './starter-theme.ts';

/** The user's own themes, in a folder of theirs. */
export interface ThemeService {
  /** Themes as they are in the folder now. What cannot be used is named among the diagnostics. */
  listThemes(): Promise<ThemeListing>;
  openDirectory(): Promise<{ readonly opened: true }>;
  createTheme(): Promise<{ readonly created: true; readonly themeId: string }>;
}

interface ThemeServiceSetup {
  readonly userDataPath: string;
  /** Holds the guide for theme authors. */
  readonly bundledThemesPath: string;
  readonly system: Pick<SystemOpener, 'openPath' | 'reveal'>;
}

/**
 * Used twice: as the number of folder entries one scan looks at, and as the highest number tried
 * for a new theme folder.
 */
const MAX_THEME_ENTRIES = 200;
const MAX_MESSAGE_LENGTH = 500;
const THEME_GUIDE_README = 'README.md';
const THEME_GUIDE_MARKER = '.marrovek-theme-guide-v1';
const LEGACY_CUSTOM_THEME_DIRECTORY = 'marrovek-custom-css';
const CUSTOM_THEME_DIRECTORY = 'custom-theme';

export function createThemeService({
  userDataPath,
  bundledThemesPath,
  system,
}: ThemeServiceSetup): ThemeService {
  const queue = createKeyedQueue<'guide' | 'creation'>();
  let loaded: ReadonlyMap<string, LoadedTheme> = new Map();
  let listing = describeThemes(loaded, userDataPath);
  // The end of the newest round, with its failure removed; `nextRound` is a round that has been
  // asked for but has not begun to read.
  let lastRound: Promise<unknown> = Promise.resolve();
  let nextRound: Promise<ThemeListing> | null = null;

  /** The round under way may already have read what has changed since. All who ask during it share the next one. */
  function listThemes(): Promise<ThemeListing> {
    if (nextRound) return nextRound;
    nextRound = lastRound.then(() => {
      // Cleared before the reading starts, so whoever asks from here on gets a new round. If A's
      // round is reading while B and C ask, B creates a second round and C receives the same
      // promise.
      nextRound = null;
      return readThemes();
    });
    // Those who asked still see a failure through `nextRound`; this copy only gives the following
    // round something to wait for that cannot reject.
    lastRound = nextRound.catch(() => {});
    return nextRound;
  }

  async function readThemes(): Promise<ThemeListing> {
    const themesPath = await prepareFolder();
    // Sorting comes before the cut, so the same folder gives the same 200 entries whatever order
    // the disk returns. Entries that hold no theme count towards the limit too.
    const entries = (await readdir(themesPath, { withFileTypes: true }))
      .filter((entry) => !entry.isSymbolicLink())
      .toSorted((one, other) => one.name.localeCompare(other.name))
      .slice(0, MAX_THEME_ENTRIES);
    const current = new Map<string, LoadedTheme>();
    for (const entry of entries) {
      const known = loaded.get(entry.name);
      // A theme that is still current is kept as the same object, which the comparison below
      // relies on.
      const theme = known && (await known.isCurrent()) ? known : await loadEntry(themesPath, entry);
      if (theme) current.set(entry.name, theme);
    }
    // Compares by identity: equal sizes and the same object under each name mean that nothing was
    // added, removed or loaded again.
    const isSame =
      current.size === loaded.size && [...current].every(([name, theme]) => loaded.get(name) === theme);
    loaded = current;
    // An unchanged folder gives back the same listing object with its old `revision`; a rebuilt
    // one gets a new random revision.
    if (!isSame) listing = describeThemes(current, themesPath);
    return listing;
  }

  async function openDirectory(): Promise<{ readonly opened: true }> {
    await explained('Unable to open the themes directory', system.openPath(await prepareFolder()));
    return { opened: true };
  }

  async function createTheme(): Promise<{ readonly created: true; readonly themeId: string }> {
    const themesPath = await prepareFolder();
    // The folder exists from here on, so its name is taken even before the style sheet is written.
    // The number 3 gives `custom-theme-3`, the id `local.user.custom-theme-3` and the name `Custom
    // Theme 3`.
    const { folderName, number } = await createFreeFolder(themesPath);
    const themeId = `local.user.${folderName}`;
    const folderPath = path.join(themesPath, folderName);
    const filePath = path.join(folderPath, 'theme.css');
    try {
      const name = number === 1 ? 'Custom Theme' : `Custom Theme ${number}`;
      await writeFile(filePath, createStarterThemeCss(themeId, name), { flag: 'wx' });
    } catch (error) {
      // This call made the folder, so it also takes it away when the style sheet cannot be
      // written; the number is free again for the next attempt.
      await rm(folderPath, { recursive: true, force: true });
      throw error;
    }
    system.reveal(filePath);
    return { created: true, themeId };
  }

  async function prepareFolder(): Promise<string> {
    await mkdir(userDataPath, { recursive: true });
    // The parent is resolved first, so links above the user-data directory do no harm to the
    // comparison below. It then fails only if `themes` itself leads elsewhere, which `mkdir` with
    // `recursive` would accept without complaint.
    const expectedPath = path.join(await realpath(userDataPath), 'themes');
    await mkdir(expectedPath, { recursive: true });
    if ((await realpath(expectedPath)) !== expectedPath) {
      throw new Error('The theme root must remain inside the user-data directory.');
    }
    // Themes work without their guide.
    await queue
      .run('guide', () => installThemeGuide(bundledThemesPath, expectedPath))
      .catch((error: unknown) => console.warn('Unable to install the guide for themes:', error));
    return expectedPath;
  }

  return Object.freeze({
    listThemes,
    openDirectory,
    createTheme: () => queue.run('creation', createTheme),
  });
}

async function loadEntry(themesPath: string, entry: Dirent): Promise<LoadedTheme | null> {
  // Accepts `.css` in upper or lower case. Other files and the legacy folder give null, so they
  // appear neither as themes nor among the diagnostics.
  const isStyleSheet = entry.isFile() && /\.css$/i.test(entry.name);
  const isFolder = entry.isDirectory() && entry.name !== LEGACY_CUSTOM_THEME_DIRECTORY;
  if (!isStyleSheet && !isFolder) return null;
  // Its parsers are large: nobody without themes of their own waits for them.
  const { loadTheme } = await import('./load-theme.ts');
  return loadTheme(themesPath, entry.name, isFolder ? 'folder' : 'style sheet');
}

/**
 * Splits what was loaded into themes and diagnostics. Of two entries with the same id the first in
 * map order stays; a scan fills the map sorted by name, so `a.css` wins over `b.css` and the
 * latter is refused.
 */
function describeThemes(loaded: ReadonlyMap<string, LoadedTheme>, themesPath: string): ThemeListing {
  const themes = new Map<string, ThemeRecord>();
  const diagnostics: ThemeDiagnostic[] = [];
  const refuse = (source: string, message: string) => {
    // The path is replaced before the message is cut; the other way round, a path cut in the
    // middle would no longer match and part of it would show.
    const shown = message.replaceAll(themesPath, '<themes>').slice(0, MAX_MESSAGE_LENGTH);
    diagnostics.push(Object.freeze({ source, message: shown }));
  };
  for (const [source, { outcome }] of loaded) {
    if (outcome instanceof Error) refuse(source, outcome.message);
    else if (themes.has(outcome.id)) refuse(source, `Duplicate theme id: ${outcome.id}.`);
    else themes.set(outcome.id, outcome);
  }
  return Object.freeze({
    revision: randomUUID(),
    themes: Object.freeze([...themes.values()]),
    diagnostics: Object.freeze(diagnostics),
  });
}

/** Once for each folder: an author who deletes the guide is not given it again. */
async function installThemeGuide(bundledThemesPath: string, themesPath: string): Promise<void> {
  const marker = path.join(themesPath, THEME_GUIDE_MARKER);
  // `lstat` does not follow links, and any failure to find the marker counts as not installed.
  const isInstalled = await lstat(marker).then(
    () => true,
    () => false,
  );
  if (isInstalled) return;
  const guide = await readFile(path.join(bundledThemesPath, THEME_GUIDE_README));
  // A `README.md` that is already there is kept, and the marker is still written after it.
  await createFile(path.join(themesPath, THEME_GUIDE_README), guide).catch(allowExisting);
  // Written last: if the guide cannot be read or stored, no marker is left and the next call tries
  // again.
  await replaceFile(marker, Buffer.from('1\n'), 0o644);
}

/**
 * Finds the first free name by trying to create it: `custom-theme`, then `custom-theme-2`, up to
 * `custom-theme-200`. Without `recursive`, `mkdir` fails on an existing name, so looking and
 * claiming are one step. A gap left by a deleted folder is used again.
 */
async function createFreeFolder(themesPath: string): Promise<{ folderName: string; number: number }> {
  for (let number = 1; number <= MAX_THEME_ENTRIES; number += 1) {
    const folderName = number === 1 ? CUSTOM_THEME_DIRECTORY : `${CUSTOM_THEME_DIRECTORY}-${number}`;
    try {
      await mkdir(path.join(themesPath, folderName));
      return { folderName, number };
    } catch (error) {
      allowExisting(error as NodeJS.ErrnoException);
    }
  }
  throw new Error('The themes directory has reached its package limit.');
}

/**
 * Lets an `EEXIST` failure pass and throws every other one again, so a full disk or a missing
 * permission still ends the operation.
 */
function allowExisting(error: NodeJS.ErrnoException): void {
  if (error.code !== 'EEXIST') throw error;
}
