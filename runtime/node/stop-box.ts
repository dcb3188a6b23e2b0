/*
 * Writes the message to standard error, then tries the platform's dialog programs in order until
 * one starts. spawnSync blocks the whole process meanwhile, so no other JavaScript runs while a
 * dialog is open.
 */
import { spawnSync } from 'node:child_process';
import type { TestRun } from './test-run.ts';

/** Shows a message and waits until the user has seen it; works without the browser. */
export function showStopBox(title: string, text: string, testRun: TestRun | null): void {
  process.stderr.write(`${title}: ${text}\n`);
  // In an automated run nobody would close the dialog.
  if (testRun !== null) return;
  for (const [program, args] of listPrograms(title, text)) {
    const { error } = spawnSync(program, args, {
      stdio: 'ignore',
      env: { ...process.env, MARROVEK_TITLE: title, MARROVEK_TEXT: text },
    });
    // An error means that the program could not be run; an exit code other than 0 still counts as
    // shown.
    if (error === undefined) return;
  }
}

function listPrograms(title: string, text: string): readonly (readonly [string, readonly string[]])[] {
  if (process.platform === 'darwin') {
    const script = 'on run {title, message}\ndisplay alert title message message as critical\nend run';
    return [['/usr/bin/osascript', ['-e', script, title, text]]];
  }
  if (process.platform === 'win32') {
    const script =
      'Add-Type -AssemblyName System.Windows.Forms; ' +
      "[Windows.Forms.MessageBox]::Show($env:MARROVEK_TEXT, $env:MARROVEK_TITLE, 'OK', 'Error')";
    return [['powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', script]]];
  }
  // notify-send comes last because it does not wait for the user.
  return [
    ['zenity', ['--error', '--no-markup', `--title=${title}`, `--text=${text}`]],
    ['kdialog', ['--title', title, '--error', text]],
    ['notify-send', ['--urgency=critical', title, text]],
  ];
}
