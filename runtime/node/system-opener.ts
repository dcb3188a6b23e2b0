import { spawn } from 'node:child_process';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import type { SystemOpener } from '../port.ts';
import { runProgram } from './run-program.ts';
import type { TestRun } from './test-run.ts';

/** Some openers end only with the program that they opened. One that runs this long has found it. */
const FOUND_MS = 4_000;

export function createSystemOpener(testRun: TestRun | null): SystemOpener {
  if (testRun !== null) {
    return Object.freeze({
      openAddress: async (target: string) => testRun.recordOpened({ kind: 'address', target }),
      openPath: async (target: string) => {
        testRun.recordOpened({ kind: 'path', target });
      },
      reveal: (target: string) => testRun.recordOpened({ kind: 'reveal', target }),
    });
  }
  return Object.freeze({ openAddress: open, openPath, reveal });
}

function openPath(file: string): Promise<void> {
  return open(path.resolve(file));
}

function reveal(file: string): void {
  revealInFileManager(path.resolve(file)).catch((error: unknown) => {
    console.error('The file manager cannot show the file:', error);
  });
}

/** Hands an address or an absolute path to the program that the system has for it. */
function open(target: string): Promise<void> {
  if (process.platform === 'darwin') return launch('/usr/bin/open', [target]);
  if (process.platform !== 'win32') return launch('xdg-open', [target]);
  // The target is data of the script, so nothing in it has a meaning for a shell.
  const script =
    '$start = New-Object Diagnostics.ProcessStartInfo $env:MARROVEK_TARGET; ' +
    '$start.UseShellExecute = $true; [void][Diagnostics.Process]::Start($start)';
  return launch('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', script], {
    MARROVEK_TARGET: target,
  });
}

/** What is opened lives on when this application ends. */
function launch(
  program: string,
  args: readonly string[],
  environment: Record<string, string> = {},
): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, {
      stdio: 'ignore',
      detached: true,
      windowsHide: true,
      env: { ...process.env, ...environment },
    });
    child.unref();
    const timer = setTimeout(resolve, FOUND_MS);
    child.once('error', (error: NodeJS.ErrnoException) => {
      clearTimeout(timer);
      reject(error.code === 'ENOENT' ? new Error(`${program} is not installed.`) : error);
    });
    child.once('exit', (code) => {
      clearTimeout(timer);
      if (code === 0) resolve();
      else if (code === NO_PROGRAM)
        reject(
          Object.assign(new Error('The system has no program to open it with.'), { code: 'NO_PROGRAM' }),
        );
      else reject(new Error(code === NO_FILE ? 'The file does not exist.' : 'The system could not open it.'));
    });
  });
}

/** Exit codes of xdg-open. */
const NO_FILE = 2;
const NO_PROGRAM = 3;

async function revealInFileManager(file: string): Promise<void> {
  if (process.platform === 'darwin') {
    await launch('/usr/bin/open', ['-R', file]);
    return;
  }
  if (process.platform === 'win32') {
    // The file manager reads its command line itself; a path holds no quotes there. Its exit code means nothing.
    spawn('explorer.exe', [`/select,"${file}"`], { windowsVerbatimArguments: true, stdio: 'ignore' });
    return;
  }
  const shown = await runProgram('gdbus', [
    'call',
    '--session',
    '--dest=org.freedesktop.FileManager1',
    '--object-path=/org/freedesktop/FileManager1',
    '--method=org.freedesktop.FileManager1.ShowItems',
    `['${pathToFileURL(file).href.replaceAll("'", '%27')}']`,
    '',
  ]).catch(() => null);
  // Without such a file manager the containing folder is as near as we get.
  if (shown?.code !== 0) await launch('xdg-open', [path.dirname(file)]);
}
