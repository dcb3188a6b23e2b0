/*
 * Shows the file or folder dialog of the system by running another program, and resolves to the
 * chosen paths. The options become a list of programs with their arguments, the first one
 * installed is run, and its output is cut into paths. Each system needs its own way to pass the
 * request, but all of them come back through the same exit codes and nearly the same separators.
 * In a test run no dialog opens and the prepared pick is returned.
 */
import { homedir } from 'node:os';
import path from 'node:path';
import type { PickOptions } from '../port.ts';
import { runFirstInstalled } from './run-program.ts';
import type { TestRun } from './test-run.ts';

/** "any" offers files: no system's dialog offers both. The dialog stands alone: no browser tells the system's name of a window. */
export type NativePicker = (options: PickOptions) => Promise<readonly string[]>;

/** Stands between two paths in what a dialog prints; no file has it in its name. */
const SEPARATOR = '\u001f';
/** Names can have several lines, too, but only a path begins with a slash. */
const NEXT_LINE = /\n(?=\/)/;
/**
 * Cancelling is no failure: the output is empty, the filter at the end drops the empty string, and
 * the caller gets an empty list. The Windows script exits with this same code on purpose.
 */
const CANCELLED = 1;
const REFUSED = 255;

export function createNativePicker(testRun: TestRun | null): NativePicker {
  if (testRun !== null) return async () => testRun.takePick();
  return async (options) => {
    const programs = listPrograms(options);
    let result = await runFirstInstalled(programs);
    // Where the user's language isn't installed, zenity refuses a title with an umlaut.
    if (result?.code === REFUSED) result = await runFirstInstalled(programs, { LC_ALL: 'C.UTF-8' });
    // Null means that none of the programs is installed. The code on the error lets a caller tell
    // this from a dialog that failed.
    if (result === null) {
      const missing = new Error('No program can show a file dialog. Install zenity or kdialog.');
      throw Object.assign(missing, { code: 'NO_FILE_DIALOG' });
    }
    const { code, output, errors } = result;
    if (code !== 0 && code !== CANCELLED) throw new Error(`The file dialog failed: ${errors.trim()}`);
    // "/a\n/b" becomes two paths, while "/a\nb" stays one, since "b" does not begin with a slash.
    // When only one path was asked for, line breaks never split it.
    const isOnLines = options.several && !output.includes(SEPARATOR); // as kdialog tells several
    // Only the one line break that the program adds is removed; a trim would also cut spaces that
    // belong to a name.
    return output
      .replace(/\r?\n$/, '')
      .split(isOnLines ? NEXT_LINE : SEPARATOR)
      .filter((line) => line !== '');
  };
}

function listPrograms(options: PickOptions): readonly (readonly [string, readonly string[]])[] {
  // The scripts are fixed; what differs reaches them as one argument.
  const request = JSON.stringify({ ...options, folder: options.kind === 'folder' });
  if (process.platform === 'darwin')
    return [['/usr/bin/osascript', ['-l', 'JavaScript', '-e', MAC_SCRIPT, request]]];
  if (process.platform === 'win32') {
    // PowerShell parses the whole command as code, so a quote or a dollar sign in a title could
    // change it. Base64 has neither, nor spaces, and stays a single argument.
    const encoded = Buffer.from(request).toString('base64');
    const command = `& { ${WINDOWS_SCRIPT} } ${encoded}`;
    // Windows Forms dialogs need a single-threaded apartment, hence `-STA`.
    return [['powershell.exe', ['-NoProfile', '-STA', '-Command', command]]];
  }
  // In order of preference: kdialog gets its turn only where zenity is not installed.
  return [
    ['zenity', listZenityArguments(options)],
    ['kdialog', listKdialogArguments(options)],
  ];
}

/**
 * A bar separates the name of a filter from its patterns, so bars in the name become spaces.
 * "Images" with the extension png gives "Images | *.png *.PNG".
 */
function listZenityArguments(options: PickOptions): readonly string[] {
  const { title, startIn = homedir(), filter } = options;
  return [
    '--file-selection',
    `--separator=${SEPARATOR}`,
    ...(options.kind === 'folder' ? ['--directory'] : []),
    ...(options.several ? ['--multiple'] : []),
    ...(title ? [`--title=${title}`] : []),
    `--filename=${path.join(startIn, '/')}`, // the slash opens the folder instead of selecting it
    ...(filter
      ? [`--file-filter=${filter.name.replaceAll('|', ' ')} | ${listPatterns(filter.extensions)}`]
      : []),
  ];
}

/**
 * The start folder is the value of the option before it and the filter has to follow it, so the
 * order is fixed. Here the patterns stand in brackets, "Images (*.png *.PNG)", and brackets in the
 * name would be mistaken for them. A folder dialog gets neither a filter nor `--multiple`.
 */
function listKdialogArguments(options: PickOptions): readonly string[] {
  const { title, startIn = homedir(), filter } = options;
  return [
    ...(title ? ['--title', title] : []),
    ...(options.kind === 'folder'
      ? ['--getexistingdirectory', startIn]
      : [
          ...(options.several ? ['--multiple', '--separate-output'] : []),
          '--getopenfilename',
          startIn,
          ...(filter
            ? [`${filter.name.replaceAll(/[|()]/g, ' ')} (${listPatterns(filter.extensions)})`]
            : []),
        ]),
  ];
}

/** These dialogs tell capitals from small letters. */
function listPatterns(extensions: readonly string[]): string {
  return extensions.flatMap((extension) => [`*.${extension}`, `*.${extension.toUpperCase()}`]).join(' ');
}

/**
 * osascript calls `run` with the arguments after the script and prints what it returns. A dialog
 * gives one path or an array of them; `concat` makes a list of both. The backslash is doubled so
 * that the script receives the escape and not the character itself.
 */
const MAC_SCRIPT = `
function run([request]) {
  const { folder, title, several, startIn, filter } = JSON.parse(request);
  const app = Application.currentApplication();
  app.includeStandardAdditions = true;
  const options = { multipleSelectionsAllowed: several === true };
  if (title) options.withPrompt = title;
  if (startIn) options.defaultLocation = Path(startIn);
  if (filter && !folder) options.ofType = filter.extensions;
  return [].concat(folder ? app.chooseFolder(options) : app.chooseFile(options)).map(String).join('\\u001f');
}`;

/**
 * The output is set to UTF-8, else names outside the console's code page would arrive damaged.
 * Patterns are joined by semicolons, as in "Images|*.png;*.jpg", and need no capitals because
 * Windows ignores case. Character 31 is the separator that the caller splits at. This is a
 * template string: a backtick, or a dollar sign right before a brace, would be taken by
 * TypeScript.
 */
const WINDOWS_SCRIPT = `
  param($encoded)
  $request = [Text.Encoding]::UTF8.GetString([Convert]::FromBase64String($encoded)) | ConvertFrom-Json
  [Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
  Add-Type -AssemblyName System.Windows.Forms
  if ($request.folder) {
    $dialog = New-Object Windows.Forms.FolderBrowserDialog
    $dialog.Description = $request.title
    $dialog.SelectedPath = $request.startIn
  } else {
    $dialog = New-Object Windows.Forms.OpenFileDialog
    $dialog.Title = $request.title
    $dialog.InitialDirectory = $request.startIn
    $dialog.Multiselect = [bool]$request.several
    if ($request.filter) {
      $patterns = ($request.filter.extensions | ForEach-Object { '*.' + $_ }) -join ';'
      $dialog.Filter = $request.filter.name.Replace('|', ' ') + '|' + $patterns
    }
  }
  if ($dialog.ShowDialog() -ne 'OK') { exit 1 }
  if ($request.folder) { $dialog.SelectedPath } else { $dialog.FileNames -join [char]31 }
`;
