/*
 * Builds a page for viewing from the text of a file and shows it in a sandboxed iframe. The built
 * page goes to `usePageSource`, which gives back an address or the text itself, and the container
 * counts as busy until the frame is ready.
 */
import { useMemo, type ReactNode } from 'react';
import type { MarkdownHtmlTrustMode } from '../../markdown-workspace.ts';
import { useVisibleFrameReadiness } from '../../surface/use-visible-frame-readiness.ts';
import { buildHtmlPreviewDocument, FRAME_RIGHTS } from './preview-document.ts';
import { usePageSource } from './use-page-source.ts';

export interface HtmlPreviewFrameProps {
  readonly path: string;
  readonly title: string;
  readonly content: string;
  readonly fileUrl: string | null;
  readonly trustMode: MarkdownHtmlTrustMode;
}

/** A page to look at. */
export function HtmlPreviewFrame({
  path,
  title,
  content,
  fileUrl,
  trustMode,
}: HtmlPreviewFrameProps): ReactNode {
  // Building parses the whole page, so renders with the same three inputs reuse the result.
  const page = useMemo(
    () => buildHtmlPreviewDocument(content, fileUrl, trustMode),
    [content, fileUrl, trustMode],
  );
  // Null until the first address or text is settled; no iframe is rendered before that.
  const source = usePageSource(path, page, true);
  // The address or the page text itself. A new key makes React mount a new iframe instead of
  // steering the old one elsewhere.
  const key = source && Object.values(source).join('');
  const { ready, onFrameLoad } = useVisibleFrameReadiness(key);
  return (
    <div className="html-preview" aria-busy={!ready}>
      {source && (
        // oxlint-disable-next-line react/iframe-missing-sandbox -- it has one
        <iframe
          key={key}
          className="native-preview-frame"
          data-html-trust-mode={trustMode}
          title={title}
          sandbox={FRAME_RIGHTS[trustMode]}
          referrerPolicy="no-referrer"
          {...source}
          onLoad={onFrameLoad}
        />
      )}
    </div>
  );
}
