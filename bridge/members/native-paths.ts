import type { BridgeKit } from '#runtime/port.ts';

export interface NativePaths {
  /** The path of each file; empty text for one that was made in the page. */
  of(files: readonly File[]): readonly string[];
  /** Only the paths of files that have one. */
  found(files: readonly File[]): readonly string[];
}

export function createNativePaths({ pathOf }: Pick<BridgeKit, 'pathOf'>): NativePaths {
  const of = (files: readonly File[]) => files.map((file) => pathOf(file));
  return Object.freeze({
    of,
    found: (files: readonly File[]) => of(files).filter((path) => path.trim() !== ''),
  });
}
