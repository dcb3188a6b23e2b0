import type { SystemOpener } from '#runtime/port.ts';

/** The only way out of the application: hands addresses to the system's browser and mail program. */
export interface ExternalNavigationService {
  /** Completes once the system has taken the address; fails when the address or the system refuses. */
  open(address: unknown): Promise<{ readonly ok: true; readonly url: string }>;
  /** For callers that cannot wait or fail; false when the address may not leave the application. */
  openDetached(address: unknown): boolean;
}

export function createExternalNavigationService(
  system: Pick<SystemOpener, 'openAddress'>,
  logger: Pick<Console, 'warn'> = console,
): ExternalNavigationService {
  async function open(address: unknown) {
    const url = requireSafeExternalUrl(address);
    await system.openAddress(url);
    return { ok: true, url } as const;
  }

  function openDetached(address: unknown): boolean {
    const url = findSafeExternalUrl(address);
    if (url === null) return false;
    system.openAddress(url).catch((error: unknown) => {
      logger.warn('Unable to open external navigation target:', error);
    });
    return true;
  }

  return Object.freeze({ open, openDetached });
}

/** The normalised address, or null where `requireSafeExternalUrl` fails. */
export function findSafeExternalUrl(value: unknown): string | null {
  try {
    return requireSafeExternalUrl(value);
  } catch {
    return null;
  }
}

function requireSafeExternalUrl(value: unknown): string {
  if (typeof value !== 'string' || hasControlCharacter(value)) {
    throw new Error('External URL contains control characters.');
  }
  if (value.trim() === '') throw new Error('External URL is required.');
  const url = URL.parse(value.trim());
  if (!url) throw new Error('External URL is invalid.');
  switch (url.protocol) {
    case 'http:':
    case 'https:':
      if (url.username !== '' || url.password !== '') {
        throw new Error('External web URL host or credentials are not allowed.');
      }
      return url.href;
    case 'mailto:':
      if (url.pathname === '') throw new Error('External mail URL must include a recipient.');
      return url.href;
    default:
      throw new Error('External URL protocol is not allowed.');
  }
}

/** Raw or percent-escaped. Parsing drops some of them silently, so this looks at the text as it came. */
export function hasControlCharacter(text: string): boolean {
  return (
    /%(?:[01][0-9a-f]|7f)/i.test(text) ||
    Array.from(text).some((character) => character < ' ' || character === '\u007f')
  );
}
