/*
 * Resolves an entry inside its folder and passes the absolute path to the system, either to show
 * it or to open it. Both ways go through findEntry, which resolves first and then reads the
 * status. Opening also demands a regular file, and for one that may run code it asks the user and
 * then looks the file up again.
 */
import type { Stats } from 'node:fs';
import { lstat } from 'node:fs/promises';
import path from 'node:path';
import { explained } from '#local-api/files/explained-failure.ts';
import { resolveExistingWorkspacePath } from '#local-api/files/path-policy.ts';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { revealControls } from '#localization/reveal-controls.ts';
import type { DesktopRuntime, Page } from '#runtime/port.ts';
import type { NativeTranslator } from '../localization/native-catalog-loader.ts';
import { isPotentiallyExecutableFile } from './potentially-executable-file.ts';

/** Hands entries of a folder to the system's own programs. */
export interface EntryOpener {
  /** Shows the entry in the system's file manager. */
  reveal(
    rootPath: string,
    request: { readonly path: string; readonly strategy?: unknown },
  ): Promise<{ readonly ok: true }>;
  /** Opens the file with its program. The user is asked first where that could run code. */
  open(
    page: Page,
    rootPath: string,
    entryPath: string,
  ): Promise<{ readonly ok: true } | { readonly ok: false; readonly cancelled: true }>;
}

export function createEntryOpener(
  { dialogs, system, windowOf }: Pick<DesktopRuntime, 'dialogs' | 'system' | 'windowOf'>,
  t: NativeTranslator,
): EntryOpener {
  async function reveal(
    rootPath: string,
    { path: entryPath, strategy }: Parameters<EntryOpener['reveal']>[1],
  ) {
    // The strategy arrives untyped, so it is checked before the path is touched; leaving it out
    // means the same as 'system'.
    if (strategy !== undefined && strategy !== 'system') {
      throw new Error('Unsupported external app opening strategy.');
    }
    // Only the path is used. There is no check for a regular file, so folders can be revealed too.
    const { absolutePath } = await findEntry('Unable to reveal entry in Finder', rootPath, entryPath);
    system.reveal(absolutePath);
    return { ok: true } as const;
  }

  async function open(page: Page, rootPath: string, entryPath: string) {
    let file = await findFile('Unable to open entry', rootPath, entryPath);
    if (isPotentiallyExecutableFile(file.absolutePath, file.status)) {
      if (!(await confirm(page, path.basename(file.absolutePath)))) {
        // A refusal is returned, not thrown, so the caller can tell it from a failure.
        return { ok: false, cancelled: true } as const;
      }
      // The user may have taken any time, and another file may lie there now.
      file = await findFile('Unable to revalidate entry before opening', rootPath, entryPath);
    }
    await system.openPath(file.absolutePath);
    return { ok: true } as const;
  }

  async function confirm(page: Page, name: string): Promise<boolean> {
    const fileName = bidiIsolate(revealControls(name));
    const box = {
      kind: 'warning',
      buttons: [t('native.executable.open.confirm'), t('native.executable.open.cancel')],
      default: 1,
      cancel: 1,
      title: t('native.executable.open.title'),
      message: t('native.executable.open.message', { fileName }),
      detail: t('native.executable.open.detail'),
    } as const;
    // Button 0 confirms. Default and cancel both name button 1, and every answer but 0 counts as
    // no.
    return (await dialogs.ask(box, windowOf(page))) === 0;
  }

  return Object.freeze({ reveal, open });
}

async function findFile(failure: string, rootPath: string, entryPath: string) {
  const entry = await findEntry(failure, rootPath, entryPath);
  // The status comes from lstat, which describes the entry itself, so a folder or an unresolved
  // link is refused.
  if (!entry.status.isFile()) throw new Error('Only files can be opened in another app.');
  return entry;
}

async function findEntry(
  failure: string,
  rootPath: string,
  entryPath: string,
): Promise<{ absolutePath: string; status: Stats }> {
  // The failure text covers only lstat; an error from resolving the path reaches the caller as it
  // is.
  const absolutePath = await resolveExistingWorkspacePath(rootPath, entryPath);
  return { absolutePath, status: await explained(failure, lstat(absolutePath)) };
}
