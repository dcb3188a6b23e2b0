import { appendFile, rename, stat } from 'node:fs/promises';
import { createKeyedQueue } from '#shared/keyed-queue.ts';

const MAX_BYTES = 256 * 1024;

/** What has become of updates, for whoever asks why there was none. The file and the one before it stay small. */
export function createUpdateLog(file: string): (line: string) => void {
  const lines = createKeyedQueue<'file'>();

  async function write(text: string): Promise<void> {
    const size = await stat(file).then(
      (status) => status.size,
      () => 0,
    );
    if (size > MAX_BYTES) await rename(file, `${file}.old`);
    await appendFile(file, text, { mode: 0o600 });
  }

  return (line) => {
    if (process.env['MARROVEK_DESKTOP_UPDATE_LOG_CONSOLE'] === '1') console.debug('[desktop-updater]', line);
    lines
      .run('file', () => write(`${new Date().toISOString()} ${line}\n`))
      .catch((error: unknown) => console.warn('The log of updates can’t be written:', error));
  };
}
