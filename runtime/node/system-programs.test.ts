/*
 * Runs the file picker, the system opener and the stop box on Linux against small shell scripts
 * that play the desktop's programs. Each test has an empty temporary folder as its whole PATH, so
 * a program can be found there only once `install` has written it. A fake notes its arguments
 * beside itself, and `argumentsOf` reads those of its latest run. Installing a name again replaces
 * its script, so one test can go through several outcomes.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { createNativePicker } from './native-picker.ts';
import { showStopBox } from './stop-box.ts';
import { createSystemOpener } from './system-opener.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'programs-'));
  vi.stubEnv('PATH', folder);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

/** Installs a program that notes its arguments and then does as the script says. */
function install(name: string, script = ''): void {
  const file = path.join(folder, name);
  // The arguments are noted before the script runs, so they are there even when it exits with an
  // error. Each ends in a NUL, which no argument can contain, so spaces and line breaks survive.
  writeFileSync(
    file,
    `#!/bin/sh\nfor a in "$@"; do printf '%s\\0' "$a"; done > "${file}.arguments"\n${script}\n`,
  );
  chmodSync(file, 0o755);
}
/**
 * The NUL after the last argument leaves an empty piece, which is cut off: two arguments split
 * into three pieces.
 */
const argumentsOf = (name: string) =>
  readFileSync(path.join(folder, `${name}.arguments`), 'utf8')
    .split('\0')
    .slice(0, -1);

describe.runIf(process.platform === 'linux')('on Linux', () => {
  test('picks with zenity, else with kdialog, and says what to install when there is neither', async () => {
    const pick = createNativePicker(null);
    await expect(pick({ kind: 'folder' })).rejects.toThrow('Install zenity or kdialog');

    install('kdialog', "printf '/data/my project\\n'");
    expect(await pick({ kind: 'folder', title: 'Open; rm -rf' })).toEqual(['/data/my project']);
    expect(argumentsOf('kdialog')).toEqual(['--title', 'Open; rm -rf', '--getexistingdirectory', homedir()]);

    const filter = { name: 'Images', extensions: ['png'] };
    const options = { kind: 'file', several: true, title: '--help', startIn: '/data', filter } as const;
    install('kdialog', "printf '/a b|c\\n/d\\n'");
    expect(await pick(options)).toEqual(['/a b|c', '/d']);
    expect(argumentsOf('kdialog')).toEqual([
      '--title',
      '--help',
      '--multiple',
      '--separate-output',
      '--getopenfilename',
      '/data',
      'Images (*.png *.PNG)',
    ]);

    // Octal 037 is the U+001F given with --separator, so the '|' within the first name does not
    // split it.
    install('zenity', "printf '/a b|c\\037/d\\n'");
    expect(await pick(options)).toEqual(['/a b|c', '/d']);
    expect(argumentsOf('zenity')).toEqual([
      '--file-selection',
      '--separator=\u001f',
      '--multiple',
      '--title=--help',
      '--filename=/data/',
      '--file-filter=Images | *.png *.PNG',
    ]);

    // Only the line break at the end is dropped; the one within the name belongs to the path.
    install('zenity', "printf '/a\\nb\\n'");
    expect(await pick(options)).toEqual(['/a\nb']);

    install('zenity', '[ "$LC_ALL" = C.UTF-8 ] || exit 255; echo /a'); // as in a language that isn't installed
    expect(await pick({ kind: 'folder', title: 'Ordner öffnen' })).toEqual(['/a']);

    // Exit code 1 without output counts as cancelled and gives no paths, while 255 below rejects
    // with the program's error text.
    install('zenity', 'exit 1');
    expect(await pick({ kind: 'file' })).toEqual([]);
    install('zenity', 'echo "no such option" >&2; exit 255');
    await expect(pick({ kind: 'file' })).rejects.toThrow('no such option');
  });

  test('opens with the system, and tells why it could not', async () => {
    const opener = createSystemOpener(null);
    await expect(opener.openAddress('https://example.org/')).rejects.toThrow('xdg-open is not installed');
    install('xdg-open');
    await opener.openAddress("https://example.org/?a=1&b='$(id)'");
    expect(argumentsOf('xdg-open')).toEqual(["https://example.org/?a=1&b='$(id)'"]);
    await opener.openPath('/data/-x.txt');
    install('xdg-open', 'exit 3');
    await expect(opener.openPath('/data/x.odd')).rejects.toMatchObject({ code: 'NO_PROGRAM' });
  });

  test('shows a file in the file manager, else its folder', async () => {
    const opener = createSystemOpener(null);
    install('xdg-open');
    install('gdbus');
    opener.reveal("/data/it's, all.txt");
    // The call is not awaited, so the fake may not have run yet; polling also goes on while its
    // notes do not exist.
    await expect.poll(() => argumentsOf('gdbus')).toContain("['file:///data/it%27s,%20all.txt']");
    install('gdbus', 'exit 1');
    opener.reveal('/data/x.txt');
    await expect.poll(() => argumentsOf('xdg-open')).toEqual(['/data']);
  });

  test('the stop box returns when the user has seen it, and the text is always on standard error', () => {
    const written = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
    try {
      showStopBox('MarroVek', 'No <b>browser</b>', null);
      expect(written).toHaveBeenCalledWith('MarroVek: No <b>browser</b>\n');
      // The full path is needed because PATH holds only the test's folder. `seen` appears after
      // the wait, so reading it below throws unless `showStopBox` has blocked until the program
      // ended.
      install('kdialog', `/bin/sleep 0.2; : > "${folder}/seen"`);
      showStopBox('MarroVek', 'No <b>browser</b>', null);
      readFileSync(path.join(folder, 'seen'));
    } finally {
      written.mockRestore();
    }
  });
});
