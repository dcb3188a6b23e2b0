/*
 * Turns what is dropped on a terminal into text that its shell reads as plain words. First the
 * drop is claimed and its entries become absolute paths; then the name of the shell decides how
 * these are quoted. Both steps throw rather than return only some of the paths.
 */
import type { ResourceTransferBridge } from '#shared/files/resource-transfer-bridge.ts';
import type { ReferenceDataTransferSource } from '#ui/explorer/tree/explorer-reference-drag.ts';
import { claimDroppedFiles } from '../files/transfer/dropped-files.ts';

type Desktop = Pick<
  ResourceTransferBridge,
  'claimResourceDrop' | 'getPathForFile' | 'resolveResourceReferences'
>;

/** Where dropped entries and files lie on this machine. */
export async function resolveDroppedTerminalPaths(
  desktop: Desktop,
  dropped: ReferenceDataTransferSource,
  rootPath: string,
): Promise<readonly string[]> {
  const source = await claimDroppedFiles(desktop, dropped, 'terminal-path');
  if (source.kind === 'files') {
    const paths = source.files.map((file) => desktop.getPathForFile(file));
    // An empty path means that the file does not lie on a disk. One such file fails the whole
    // drop.
    if (paths.includes('')) throw new Error('A dropped file has no local path.');
    return paths;
  }
  // Any other kind of drop gives no paths, and no error.
  if (source.kind !== 'workspace-entries') return [];
  const resources = source.entries.map(({ path }) => path);
  const { workspaceId } = source;
  // Without a workspace id the key is left out altogether, since spreading false adds nothing.
  const resolved = await desktop.resolveResourceReferences({
    resources,
    rootPath,
    ...(workspaceId !== null && { sourceWorkspaceId: workspaceId }),
  });
  return resolved.map(({ absolutePath }) => absolutePath);
}

/** For characters that no quotes can tame. */
const CONTROL_CHARACTER = /\p{Cc}/u;
/**
 * Only a path made up wholly of these goes without quotes. Here \w means ASCII alone, so "/tmp/é"
 * is quoted.
 */
const PLAIN_PATH = /^[\w@%+=:,./-]+$/u;

const QUOTES: Readonly<Record<'posix' | 'fish' | 'powershell' | 'cmd', (path: string) => string>> = {
  // Between single quotes a POSIX shell knows no escape, so the quote is closed, an escaped one
  // added and a new one opened: it's becomes 'it'\''s'.
  posix: (path) => (PLAIN_PATH.test(path) ? path : `'${path.replaceAll("'", String.raw`'\''`)}'`),
  // Fish does know escapes there, for the backslash and the quote; "$&" puts back the character
  // that was found.
  fish: (path) => `'${path.replaceAll(/[\\']/gu, String.raw`\$&`)}'`,
  // It also takes the curly ones for single quotes.
  powershell: (path) => `'${path.replaceAll(/['‘’‚‛]/gu, '$&$&')}'`,
  cmd(path) {
    // Double quotes do not stop cmd from expanding %NAME%, nor !NAME! where delayed expansion is
    // on.
    if (/[%!"]/u.test(path)) throw new Error('This path cannot be inserted literally into cmd.');
    return `"${path}"`;
  },
};
const SHELLS = new Map<string, keyof typeof QUOTES>([
  ...['sh', 'bash', 'zsh', 'dash', 'ksh'].map((name) => [name, 'posix'] as const),
  ['fish', 'fish'],
  ['powershell', 'powershell'],
  ['pwsh', 'powershell'],
  ['cmd', 'cmd'],
]);

/** As words of one line, which nothing runs yet. */
export function quoteTerminalPaths(paths: readonly string[], shellPath: string): string {
  // "C:\Program Files\PWSH.EXE" becomes "pwsh". The pattern also matches nothing at all, so exec
  // never gives null; an empty name is then not found in the map.
  const shell = /[^/\\]*$/u
    .exec(shellPath)![0]
    .toLowerCase()
    .replace(/\.exe$/u, '');
  const family = SHELLS.get(shell);
  if (!family) throw new Error('The terminal shell does not support path insertion.');
  // All paths are checked before any is quoted. A line break would act like the Enter key and
  // could run the line.
  if (paths.some((path) => path === '' || CONTROL_CHARACTER.test(path))) {
    throw new Error('A path contains terminal control characters.');
  }
  return paths.map(QUOTES[family]).join(' ');
}
