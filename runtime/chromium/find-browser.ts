import { accessSync, constants, statSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';

/** Its message is a whole sentence for the user. */
export class BrowserError extends Error {
  override readonly name = 'BrowserError';
}

/**
 * The program that draws the windows: the one that MARROVEK_BROWSER names, else the first that is installed.
 * Fails with a `BrowserError`.
 */
export function findBrowser(environment: NodeJS.ProcessEnv = process.env): string {
  const chosen = environment['MARROVEK_BROWSER'];
  if (chosen) {
    if (isProgram(chosen)) return path.resolve(chosen);
    throw new BrowserError(`MARROVEK_BROWSER names "${chosen}", which is not a program that can be run.`);
  }
  const found = placesOfBrowsers(environment).find(isProgram);
  if (found) return found;
  throw new BrowserError(
    'MarroVek shows its windows with Chromium, Chrome or Edge, but none of them was found. ' +
      'Install one, or set MARROVEK_BROWSER to the full path of its program.',
  );
}

function placesOfBrowsers(environment: NodeJS.ProcessEnv): readonly string[] {
  if (process.platform === 'darwin') {
    return ['/Applications', path.join(homedir(), 'Applications')].flatMap((folder) =>
      ['Google Chrome', 'Chromium', 'Microsoft Edge'].map((name) =>
        path.join(folder, `${name}.app/Contents/MacOS/${name}`),
      ),
    );
  }
  if (process.platform === 'win32') {
    return ['ProgramFiles', 'ProgramFiles(x86)', 'LocalAppData'].flatMap((variable) =>
      [
        'Google/Chrome/Application/chrome.exe',
        'Chromium/Application/chrome.exe',
        'Microsoft/Edge/Application/msedge.exe',
      ]
        .filter(() => environment[variable])
        .map((program) => path.join(environment[variable] ?? '', program)),
    );
  }
  const searchPath = (environment['PATH'] ?? '').split(path.delimiter).filter(path.isAbsolute);
  const names = [
    'chromium',
    'google-chrome-stable',
    'google-chrome',
    'microsoft-edge-stable',
    'microsoft-edge',
    'chromium-browser', // on Ubuntu it starts the snap
  ];
  const places = [
    ...names.flatMap((name) => searchPath.map((folder) => path.join(folder, name))),
    '/opt/google/chrome/chrome',
    '/opt/microsoft/msedge/msedge',
  ];
  // A snap may read no hidden folders, among them the one for our data: the last resort.
  const isSnap = (place: string) => place.includes('/snap/');
  return places.toSorted((one, other) => Number(isSnap(one)) - Number(isSnap(other)));
}

function isProgram(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return statSync(file).isFile();
  } catch {
    return false;
  }
}
