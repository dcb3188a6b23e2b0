import type { Stats } from 'node:fs';
import path from 'node:path';

const EXECUTABLE_EXTENSIONS = new Set(
  (
    '.apk .app .application .appimage .bat .cmd .com .command .cpl .deb .desktop .dmg .exe .gadget .hta .jar .js ' +
    '.jse .lnk .msi .msp .mst .pif .pl .pkg .ps1 .py .pyw .rb .reg .rpm .run .scpt .scr .sh .tool .url .vbe .vbs ' +
    '.workflow .wsf .wsh'
  ).split(' '),
);
const ANYONE_MAY_EXECUTE = 0o111;

/** Whether opening the file with the system's program for it may run code or install something. */
export function isPotentiallyExecutableFile(file: string, { mode }: Pick<Stats, 'mode'>): boolean {
  if (EXECUTABLE_EXTENSIONS.has(path.extname(file).toLowerCase())) return true;
  return process.platform !== 'win32' && (mode & ANYONE_MAY_EXECUTE) !== 0;
}
