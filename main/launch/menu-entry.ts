import { homedir } from 'node:os';
import path from 'node:path';
import { readFile } from 'node:fs/promises';
import { writeDurableFile } from '#local-api/files/durable-file.ts';

interface MenuEntry {
  readonly name: string;
  /** Its place in the menu is this name: each channel has one of its own. */
  readonly id: string;
  readonly program: string;
  readonly icon: string | null;
}

/**
 * Puts an installed application into the menu of a Linux desktop, and follows it when its folder has moved. It registers
 * for no kind of file: the desktop would open every folder with it at once.
 */
export async function keepMenuEntry(entry: MenuEntry, environment = process.env): Promise<void> {
  const configured = environment['XDG_DATA_HOME'] ?? '';
  const dataFolder = path.isAbsolute(configured) ? configured : path.join(homedir(), '.local/share');
  const file = path.join(dataFolder, 'applications', `${entry.id}.desktop`);
  const text = describe(entry);
  if ((await readFile(file, 'utf8').catch(() => null)) !== text) await writeDurableFile(file, text);
}

function describe({ name, program, icon }: MenuEntry): string {
  const command = program.replaceAll(/["`$\\]/g, String.raw`\$&`).replaceAll('%', '%%');
  const fields = {
    Type: 'Application',
    Name: name,
    Exec: `"${command}"`,
    TryExec: program, // without the program, the entry does not show
    ...(icon !== null && { Icon: icon }),
    Categories: 'Office;Development;',
    StartupWMClass: 'marrovek',
  };
  const lines = Object.entries(fields).map(([key, value]) => `${key}=${value.replaceAll('\\', '\\\\')}`);
  return `[Desktop Entry]\n${lines.join('\n')}\n`;
}
