import { expect, test } from 'vitest';
import { isPotentiallyExecutableFile } from './potentially-executable-file.ts';

test.each([
  ['/downloads/setup.EXE', 0o644, true],
  ['/downloads/invoice.terminal', 0o644, true], // holds a command that macOS runs
  ['/downloads/archive.tar.gz', 0o644, false],
  ['/home/.sh', 0o644, false], // a name, not an extension
  ['/tools/convert', 0o654, process.platform !== 'win32'],
])('%s with mode %o: %j', (file, mode, executable) => {
  expect(isPotentiallyExecutableFile(file, { mode })).toBe(executable);
});
