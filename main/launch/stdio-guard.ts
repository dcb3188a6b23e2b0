/**
 * A program that has outlived its terminal writes to closed pipes, through the console too. Nobody reads there, so
 * that must not end the application; any other failure of the two streams becomes a warning.
 */
export function installBrokenStdioGuards(): void {
  for (const stream of [process.stdout, process.stderr]) {
    stream.on('error', (error) => {
      if (!isBrokenStdioWriteError(error)) process.emitWarning(error);
    });
  }
}

function isBrokenStdioWriteError({ code, syscall }: NodeJS.ErrnoException): boolean {
  return syscall === 'write' && (code === 'EIO' || code === 'EPIPE');
}
