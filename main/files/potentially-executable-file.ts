/*
 * Judges a file by its extension and, except on Windows, by its execute bits; either one is
 * enough.
 */
import type { Stats } from 'node:fs';
import path from 'node:path';

const EXECUTABLE_EXTENSIONS = new Set(
  (
    '.apk .app .appimage .application .appref-ms .appx .appxbundle .bat .chm .cmd .com .command .cpl .deb ' +
    '.desktop .dmg .exe .fileloc .flatpakref .gadget .hta .inetloc .jar .jnlp .js .jse .lnk .mpkg .msc ' +
    '.msi .msix .msixbundle .msp .mst .pif .pkg .pl .ps1 .py .pyw .rb .reg .rpm .run .scpt .scr ' +
    '.settingcontent-ms .sh .snap .terminal .tool .url .vbe .vbs .webloc .workflow .wsf .wsh .xll'
  ).split(' '),
);
/**
 * Execute bits of owner, group and others: 0o654 & 0o111 leaves 0o010, which counts, while 0o644
 * leaves 0.
 */
const ANYONE_MAY_EXECUTE = 0o111;

/** Whether opening the file with the system's program for it may run code or install something. */
export function isPotentiallyExecutableFile(file: string, { mode }: Pick<Stats, 'mode'>): boolean {
  // Only the last extension counts: archive.tar.gz gives .gz, and a bare .sh gives none.
  if (EXECUTABLE_EXTENSIONS.has(path.extname(file).toLowerCase())) return true;
  return process.platform !== 'win32' && (mode & ANYONE_MAY_EXECUTE) !== 0;
}
