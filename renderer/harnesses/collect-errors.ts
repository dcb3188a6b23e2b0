/** Notes what fails on a test screen without anybody catching it. */
export function collectErrors(): { readonly stop: () => readonly string[] } {
  const errors: string[] = [];
  const listening = new AbortController();
  const { signal } = listening;
  addEventListener('error', ({ message }) => errors.push(message || 'window error'), { signal });
  addEventListener('unhandledrejection', ({ reason }) => errors.push(String(reason)), { signal });
  return {
    stop() {
      listening.abort();
      return errors;
    },
  };
}
