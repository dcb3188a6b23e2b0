import { readFileSync } from 'node:fs';
import path from 'node:path';
import type { RuntimeFacts } from '#runtime/port.ts';
import type { CloudConfiguration } from '#shared/cloud/cloud-account-bridge.ts';
import { isLocalCloudAddress, normalizeCloudApiBaseUrl } from '#shared/cloud/cloud-address.ts';
import { describeError } from '#shared/describe-error.ts';
import { fieldsOf, parseFields } from '#shared/fields.ts';

/**
 * A release brings the addresses in a file. A build from sources obeys the environment first, and then does not start
 * with addresses that cannot be used. Null: there is no cloud.
 */
export function loadDesktopCloudConfiguration(
  { packaged, folders }: Pick<RuntimeFacts, 'packaged' | 'folders'>,
  environment: NodeJS.ProcessEnv = process.env,
): CloudConfiguration | null {
  const { DESKTOP_CLOUD_API_URL: apiBase, DESKTOP_CLOUD_WEB_URL: webOrigin } = environment;
  if (!packaged && (apiBase || webOrigin)) return parseDesktopCloudConfiguration({ apiBase, webOrigin });
  try {
    const file = readFileSync(path.join(folders.application, 'dist/desktop-cloud.json'), 'utf8');
    const release = fieldsOf(parseFields(file));
    return release['schemaVersion'] === 1 ? parseDesktopCloudConfiguration(release) : null;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') {
      console.warn('The cloud service of this release cannot be used:', describeError(error));
    }
    return null;
  }
}

function parseDesktopCloudConfiguration(given: {
  readonly apiBase?: unknown;
  readonly webOrigin?: unknown;
}): CloudConfiguration {
  const apiBase = normalizeCloudApiBaseUrl(given.apiBase);
  const webOrigin = normalizeCloudApiBaseUrl(given.webOrigin);
  if (apiBase === null || webOrigin === null) {
    throw new Error('Desktop Cloud endpoints are not configured.');
  }
  if ([given.apiBase, given.webOrigin].some((address) => /[?#]/.test(String(address)))) {
    throw new Error('Invalid Desktop Cloud endpoint.');
  }
  if (!apiBase.endsWith('/api/v1') || new URL(webOrigin).pathname !== '/') {
    throw new Error('Invalid Desktop Cloud endpoint path.');
  }
  return Object.freeze({ apiBase, webOrigin });
}

/**
 * Which services a page or a stored session may name. Whatever runs on this computer could listen there, so that
 * counts only for an application that has its own service there.
 */
export function acceptCloudApiBase(value: unknown, { apiBase }: CloudConfiguration): string | null {
  const base = normalizeCloudApiBaseUrl(value);
  return base !== null && (!isLocalCloudAddress(base) || isLocalCloudAddress(apiBase)) ? base : null;
}
