import { stat } from 'node:fs';

const THREADS = '64';

/**
 * A drive that no longer answers, such as one whose network is gone, keeps a thread for each call. With the usual four,
 * nothing would be saved on the other drives either. Programs that are started from here keep their own number.
 */
export function startFileThreads(): void {
  const { env } = process;
  if (env['UV_THREADPOOL_SIZE']) return;
  env['UV_THREADPOOL_SIZE'] = THREADS;
  stat('.', () => {}); // the first call starts them all
  delete env['UV_THREADPOOL_SIZE'];
}
