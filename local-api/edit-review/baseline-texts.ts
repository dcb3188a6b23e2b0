/** As many characters as an application can hold beside everything else. */
const MAX_BASELINE_LENGTH = 64 * 1024 * 1024;

/** The texts of a folder's files as they were last looked at; the ones that changed last stay longest. */
export class BaselineTexts {
  /** Whether a file without a text here must be new. */
  isComplete = true;
  readonly #texts = new Map<string, string>();
  #length = 0;

  paths(): readonly string[] {
    return [...this.#texts.keys()];
  }

  get(path: string): string | null {
    return this.#texts.get(path) ?? null;
  }

  /** Null for a file that has gone. */
  set(path: string, text: string | null): void {
    this.#delete(path);
    if (text === null) return;
    this.#texts.set(path, text);
    this.#length += text.length;
    for (const oldest of this.#texts.keys()) {
      if (this.#length <= MAX_BASELINE_LENGTH) return;
      this.#delete(oldest);
      this.isComplete = false;
    }
  }

  #delete(path: string): void {
    this.#length -= this.#texts.get(path)?.length ?? 0;
    this.#texts.delete(path);
  }
}
