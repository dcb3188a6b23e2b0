/*
 * Answers requests for project icons from the store, after checking method, origin and address in
 * that order. A malformed address and a failed read both end in the same 404.
 */
import type { Off, WebSession } from '#runtime/port.ts';
import { getTrustedCorsOrigin } from '../../files/addresses/trusted-cors-origin.ts';
import type { ProjectAppearanceStore } from './project-appearance-store.ts';
import { parseProjectIconAssetUrl, PROJECT_ICON_PROTOCOL } from './project-icon-address.ts';

interface ProjectIconProtocol {
  readonly session: WebSession;
  readonly store: Pick<ProjectAppearanceStore, 'readAsset'>;
  readonly applicationUrl: string;
}

/** Serves the pictures of projects to the application's own page. */
export function registerProjectIconProtocol({ session, store, applicationUrl }: ProjectIconProtocol): Off {
  return session.serve(PROJECT_ICON_PROTOCOL, async (request) => {
    if (request.method !== 'GET' && request.method !== 'HEAD') {
      return new Response('Method not allowed', { status: 405 });
    }
    const origin = getTrustedCorsOrigin(request, applicationUrl);
    // False refuses the request, null lets it through without a CORS header, and a string is
    // echoed back below. Testing for falsiness would refuse null as well.
    if (origin === false) return new Response('Forbidden', { status: 403 });
    try {
      const png = await store.readAsset(parseProjectIconAssetUrl(request.url));
      // HEAD reads the picture too, so its content-length equals that of GET.
      return new Response(request.method === 'HEAD' ? null : png, {
        headers: {
          'content-type': 'image/png',
          'content-length': String(png.length),
          'cache-control': 'private, max-age=31536000, immutable', // its name is its digest
          'x-content-type-options': 'nosniff',
          ...(origin !== null && { 'access-control-allow-origin': origin, vary: 'Origin' }),
        },
      });
    } catch {
      return new Response('Not found', { status: 404 });
    }
  });
}
