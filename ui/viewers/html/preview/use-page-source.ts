import { useEffect, useState } from 'react';
import { useViewerServices } from '../../viewer-services.tsx';

/** Longer pages are put into their frame as they are, and go without what lies beside them. */
const MAX_PROJECTED = 2 * 1024 ** 2;

/** Where a frame finds the page: under an address, or else in its text. */
export type PageSource = { readonly src: string } | { readonly srcDoc: string };

/** Serves a page that was made of a file. The page before stays until the new one can be loaded. */
export function usePageSource(path: string, page: string, interactive: boolean): PageSource | null {
  const { documentProjection } = useViewerServices();
  const [source, setSource] = useState<PageSource | null>(null);
  useEffect(() => {
    const request = new AbortController();
    const canBeServed = documentProjection && page.length <= MAX_PROJECTED && /\.html?$/i.test(path);
    const lease = canBeServed ? documentProjection.create(path, page, request.signal, { interactive }) : null;
    Promise.resolve(lease).then(
      (made) => !request.signal.aborted && setSource(made ? { src: made.url } : { srcDoc: page }),
      () => !request.signal.aborted && setSource({ srcDoc: page }),
    );
    return () => {
      request.abort();
      // Whoever was given an address late returns it as well; one that can't be returned ends with the window.
      lease?.then((made) => made.close()).catch(() => {});
    };
  }, [documentProjection, path, page, interactive]);
  return source;
}
