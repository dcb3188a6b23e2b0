import type { LibraryHandle } from 'koffi';

/** What Linux can do and Node has no function for. Null elsewhere, and where such calls can't be made. */
export async function loadSystemCalls<Calls>(
  declare: (library: LibraryHandle, getError: () => number) => Calls,
): Promise<Calls | null> {
  if (process.platform !== 'linux') return null;
  try {
    const { default: koffi } = await import('koffi');
    return declare(koffi.load(null), () => koffi.errno());
  } catch {
    return null;
  }
}
