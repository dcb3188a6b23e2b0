/** One opening of a file, for previews that read their files themselves. */
export interface FileOpenRequestToken {
  readonly id: number;
  readonly documentId: string;
  /** For the read; it is aborted when another file is opened. */
  readonly signal: AbortSignal;
  readonly isCurrent: () => boolean;
  /** Runs the callback, unless another file has been opened since; answers whether it did. */
  readonly commit: (show: () => void) => boolean;
  readonly cancel: () => void;
}

/** Sees to it that a late read never takes the place of a newer one, also where storage cannot stop it. */
export class FileOpenRequestCoordinator {
  readonly #onStaleCommit: (() => void) | undefined;
  #lastId = 0;
  #current: AbortController | null = null;

  constructor({ onStaleCommit }: { readonly onStaleCommit?: () => void } = {}) {
    this.#onStaleCommit = onStaleCommit;
  }

  begin(documentId: string): FileOpenRequestToken {
    this.cancelCurrent();
    this.#lastId += 1;
    const own = new AbortController();
    this.#current = own;
    const isCurrent = (): boolean => this.#current === own;
    return Object.freeze({
      id: this.#lastId,
      documentId,
      signal: own.signal,
      isCurrent,
      commit: (show: () => void) => {
        const wasCurrent = isCurrent();
        if (wasCurrent) show();
        else this.#onStaleCommit?.();
        return wasCurrent;
      },
      cancel: () => {
        if (isCurrent()) this.cancelCurrent();
      },
    });
  }

  cancelCurrent(): void {
    this.#current?.abort(new DOMException('Superseded file open', 'AbortError'));
    this.#current = null;
  }
}
