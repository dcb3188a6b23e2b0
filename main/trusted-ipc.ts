import type { Off, RequestEvent, RequestRegistrar, Wire } from '#runtime/port.ts';

/**
 * The only way to answer a window's page: no handler ever runs for a sender other than the application's own page.
 * Whoever waits before acting checks the sender's frame again, since the page may have moved on.
 */
export type TrustedIpcMain = RequestRegistrar;

export function createTrustedIpcMain(
  requests: RequestRegistrar,
  applicationUrl: string,
  logger: Pick<Console, 'warn'> = console,
): TrustedIpcMain & { isAnswered(channel: string): boolean } {
  if (!URL.canParse(applicationUrl)) throw new TypeError('Application URL is invalid.');
  const channels = new Set<string>();

  function handle(
    channel: string,
    handler: (event: RequestEvent, payload: Wire) => Wire | Promise<Wire>,
  ): Off {
    assertChannel(channel);
    channels.add(channel);
    return requests.handle(channel, (event, payload) => {
      assertTrustedIpcEvent(event, applicationUrl);
      return handler(event, payload);
    });
  }

  function on(channel: string, listener: (event: RequestEvent, payload: Wire) => void): Off {
    assertChannel(channel);
    channels.add(channel);
    return requests.on(channel, (event, payload) => {
      try {
        assertTrustedIpcEvent(event, applicationUrl);
      } catch (error) {
        logger.warn(`Blocked untrusted IPC event on ${channel}:`, error);
        return;
      }
      listener(event, payload);
    });
  }

  return Object.freeze({ handle, on, isAnswered: (channel: string) => channels.has(channel) });
}

function assertChannel(channel: string): void {
  if (channel.trim() === '') throw new TypeError('IPC channel is required.');
}

function assertTrustedIpcEvent({ page, frame }: RequestEvent, applicationUrl: string): void {
  if (frame !== page.mainFrame) {
    throw new Error('IPC is allowed only from the application main frame.');
  }
  if (!isTrustedApplicationFrameUrl(frame.address, applicationUrl)) {
    throw new Error('IPC sender URL is not the trusted application URL.');
  }
}

/** Whether an address shows the application: its host has other documents too, and they are not trusted. */
export function isTrustedApplicationFrameUrl(address: string, applicationUrl: string): boolean {
  const target = URL.parse(address);
  const application = URL.parse(applicationUrl);
  if (!target || !application) return false;
  target.hash = '';
  application.hash = '';
  return target.href === application.href;
}
