import { HELD_FILES_FIELD, type ResourceTransferBridge } from '#shared/files/resource-transfer-bridge.ts';

/** The pointer passes over many entries on its way to one. */
const REST_MS = 50;

/**
 * Other programs take only files that the browser knows to be real ones, and a page can't make them. So the main process
 * puts them into a field of the page when the pointer rests on an entry, and a drag that begins takes them from there.
 */
class HeldFiles {
  readonly #desktop: Pick<ResourceTransferBridge, 'holdResources'>;
  readonly #field = Object.assign(document.createElement('input'), {
    type: 'file',
    name: HELD_FILES_FIELD,
    multiple: true,
    hidden: true,
  });
  #wanted = '';
  #held = '';
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(desktop: Pick<ResourceTransferBridge, 'holdResources'>) {
    this.#desktop = desktop;
  }

  /** These may be dragged in a moment: entries of the window's folders, or the folder of a known project. */
  prepare(request: Parameters<ResourceTransferBridge['holdResources']>[0]): void {
    const wanted = 'resources' in request ? request.resources.join('\n') : request.projectRootPath;
    if (wanted === this.#wanted) return;
    this.#wanted = wanted;
    this.#held = '';
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => {
      document.body.append(this.#field);
      this.#desktop.holdResources(request).then(
        () => {
          if (this.#wanted === wanted) this.#held = wanted;
        },
        (error: unknown) => console.warn('The entries can be dragged inside the window only:', error),
      );
    }, REST_MS);
  }

  /** False when they are not there in time: the drag then carries their paths as text. */
  addTo(transfer: DataTransfer, resources: readonly string[]): boolean {
    const files = [...(this.#field.files ?? [])];
    if (this.#held !== resources.join('\n') || files.length !== resources.length) return false;
    for (const file of files) transfer.items.add(file);
    return true;
  }
}

const desktop = globalThis.marrovekDesktop;

/** Null where there is no main process. */
export const heldFiles = desktop ? new HeldFiles(desktop) : null;
