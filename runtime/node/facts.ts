import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import type { RuntimeFacts } from '../port.ts';
import { createSystemLanguages } from './system-languages.ts';
import type { TestRun } from './test-run.ts';

/** True when the application folder belongs to a packaged build; only an unpackaged one may ask for a test run. */
export function isPackaged(applicationFolder: string): boolean {
  return readPackage(applicationFolder).marrovekPackaged === true;
}

export function createRuntimeFacts(options: {
  applicationFolder: string;
  testRun: TestRun | null;
}): RuntimeFacts {
  const { applicationFolder, testRun } = options;
  const { version, marrovekPackaged } = readPackage(applicationFolder);
  const packaged = marrovekPackaged === true;
  return Object.freeze({
    packaged,
    version,
    // An update brings another Node and later takes this one away; what starts both of them stays.
    scriptProgram: packaged ? path.join(path.dirname(applicationFolder), 'marrovek') : process.execPath,
    scriptSwitch: packaged ? 'MARROVEK_RUN_SCRIPT' : null,
    folders: Object.freeze({
      application: applicationFolder,
      resources: packaged ? path.join(applicationFolder, 'resources') : applicationFolder,
      applicationData: testRun?.applicationData ?? findApplicationDataFolder(),
      documents: testRun?.documents ?? findDocumentsFolder(),
    }),
    languages: createSystemLanguages(),
  });
}

function readPackage(applicationFolder: string): { version: string; marrovekPackaged?: boolean } {
  return JSON.parse(readFileSync(path.join(applicationFolder, 'package.json'), 'utf8'));
}

function findApplicationDataFolder(): string {
  if (process.platform === 'darwin') return path.join(homedir(), 'Library', 'Application Support');
  if (process.platform === 'win32') {
    return process.env['APPDATA'] ?? path.join(homedir(), 'AppData', 'Roaming');
  }
  // A relative path in this variable must be ignored.
  const configured = process.env['XDG_CONFIG_HOME'] ?? '';
  return path.isAbsolute(configured) ? configured : path.join(homedir(), '.config');
}

function findDocumentsFolder(): string {
  const usual = path.join(homedir(), 'Documents');
  if (process.platform === 'darwin' || process.platform === 'win32') return usual;
  let userFolders: string;
  try {
    userFolders = readFileSync(path.join(findApplicationDataFolder(), 'user-dirs.dirs'), 'utf8');
  } catch {
    return usual; // a system without this file has no other place
  }
  // XDG_DOCUMENTS_DIR="$HOME/Dokumente", written for a shell, or an absolute path
  const quoted = /^\s*XDG_DOCUMENTS_DIR="(.*)"/m.exec(userFolders)?.[1]?.replaceAll(/\\(.)/g, '$1');
  if (quoted === undefined) return usual;
  const folder = quoted.replace(/^\$HOME(?=\/|$)/, () => homedir());
  return path.isAbsolute(folder) ? path.normalize(folder) : usual;
}
