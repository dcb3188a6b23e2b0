import { codedError } from './coded-error.ts';

/** The result, or a failure with this message once the time is up. The work goes on; only the wait ends. */
export async function waitAtMost<T>(
  work: Promise<T>,
  timeoutMs: number,
  message: string,
  code?: string,
): Promise<T> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(
      () => reject(code === undefined ? new Error(message) : codedError(code, message)),
      timeoutMs,
    );
  });
  try {
    return await Promise.race([work, timeout]);
  } finally {
    clearTimeout(timer);
  }
}
