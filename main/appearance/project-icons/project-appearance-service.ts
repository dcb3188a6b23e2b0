/*
 * Adds the choice of a picture file to the operations of the icon store. A choice runs from the
 * dialog through normalisation to the store, while listing, resetting and setting an emoji go
 * straight to the store's own functions.
 */
import type { AppWindow, DesktopRuntime, Page } from '#runtime/port.ts';
import type { ProjectIconChoice } from '#shared/appearance/project-appearance.ts';
import type { NativeTranslator } from '../../localization/native-catalog-loader.ts';
import { normalizeProjectIcon } from './normalize-project-icon.ts';
import { requireProjectIdentity } from './project-appearance-index.ts';
import type { ProjectAppearanceStore } from './project-appearance-store.ts';

/** Lets the user decorate a project. */
export interface ProjectAppearanceService extends Pick<
  ProjectAppearanceStore,
  'list' | 'resetIcon' | 'setEmoji'
> {
  /** Asks the user for a picture. */
  chooseIcon(projectIdentity: unknown, sender: Page): Promise<ProjectIconChoice>;
}

interface ProjectAppearanceDependencies {
  readonly store: ProjectAppearanceStore;
  readonly runtime: Pick<DesktopRuntime, 'dialogs' | 'readPicture'>;
  readonly t: NativeTranslator;
  getDialogOwnerWindow(sender: Page): AppWindow | null;
}

export function createProjectAppearanceService({
  store,
  runtime,
  t,
  getDialogOwnerWindow,
}: ProjectAppearanceDependencies): ProjectAppearanceService {
  async function chooseIcon(projectIdentity: unknown, sender: Page): Promise<ProjectIconChoice> {
    // Checked before the dialog opens, so that nobody picks a picture for an identity that would
    // be refused afterwards.
    const identity = requireProjectIdentity(projectIdentity);
    const [sourcePath] = await runtime.dialogs.pick(
      {
        kind: 'file',
        filter: { name: t('native.projectIcon.images'), extensions: ['png', 'jpg', 'jpeg', 'webp'] },
      },
      getDialogOwnerWindow(sender),
    );
    // An empty answer from the dialog is an ordinary outcome, not an error, and the stored icon
    // stays as it is.
    if (sourcePath === undefined) return { status: 'cancelled' };
    const png = await normalizeProjectIcon(sourcePath, runtime.readPicture);
    // The store receives the normalised bytes, never the path that the user chose, so the icon
    // outlives the source file.
    return { status: 'updated', appearance: await store.setIcon(identity, png) };
  }

  // These can be taken off the store because they are closures and do not use `this`.
  const { list, resetIcon, setEmoji } = store;
  return Object.freeze({ list, chooseIcon, resetIcon, setEmoji });
}
