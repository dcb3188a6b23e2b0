declare global {
  /** The application puts it there. */
  var marrovekLoadableAddress: ((address: string) => string) | undefined;
}

/**
 * The browser's own name for the address of a file. Elements of the page take either; in the text of a document, such
 * as its base address, in style sheets and for fonts only this one works.
 */
export function toLoadableAddress(address: string): string {
  return globalThis.marrovekLoadableAddress?.(address) ?? address;
}
