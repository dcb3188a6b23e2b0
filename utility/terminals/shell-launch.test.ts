/*
 * Checks the exact line that is typed into a Windows shell to start an agent, and that an argument
 * which a batch file would alter is refused.
 */
import { expect, test } from 'vitest';
import { createTerminalShellHost } from './shell-launch.ts';

const start = (shell: string, [executablePath, ...args]: readonly [string, ...string[]]) => {
  const agent = { displayName: 'Agent', executablePath, args, environment: { ComSpec: shell } };
  return createTerminalShellHost(agent, { platform: 'win32' }).input;
};

test.each([
  [
    String.raw`C:\cmd.exe`,
    [String.raw`C:\a b\agent.exe`, 'a "b"', 'c\\'],
    String.raw`"C:\a b\agent.exe" "a \"b\"" "c\\"`,
  ],
  [String.raw`C:\cmd.exe`, [String.raw`C:\agent.cmd`, 'a b'], String.raw`"C:\agent.cmd" "a b"`],
  [String.raw`C:\PowerShell.exe`, ["C:\\it's\\agent.exe", 'a’b'], String.raw`& 'C:\it''s\agent.exe' 'a’’b'`],
] as const)('on Windows %s starts %j', (shell, words, input) => {
  expect(start(shell, words)).toBe(`${input}\r`);
});

test.each([String.raw`C:\cmd.exe`, String.raw`C:\pwsh.exe`])(
  '%s gives no batch file what it would change',
  (shell) => {
    // PowerShell's own quoting would let this through; the batch check runs for it too, just to
    // throw.
    expect(() => start(shell, [String.raw`C:\agent.cmd`, '%PATH%'])).toThrow('cannot preserve');
  },
);
