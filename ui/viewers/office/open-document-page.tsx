/*
 * Draws the extracted lines of an OpenDocument file as paragraphs below its title. If there are no
 * lines, a message takes their place; if the text was cut off, a note at the end names the
 * greatest number of lines.
 */
import { useRef, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { useRetainedEditorScroll } from '../../documents/models/use-retained-editor-view-state.ts';
import { MAX_OPEN_DOCUMENT_TEXT_LINES, type OpenDocumentText } from './read-slide-texts.ts';

/** The plain text of a document whose look nobody here can draw. */
export function OpenDocumentPage({
  title,
  lines,
  truncatedLines,
}: OpenDocumentText & { readonly title: string }): ReactNode {
  const { t } = useLocalization();
  const scroller = useRef<HTMLDivElement>(null);
  // The ref must be on the element that scrolls, which is the outer div and not the article.
  useRetainedEditorScroll('document:scroll', scroller);
  return (
    <div
      ref={scroller}
      className="office-document-preview"
      data-mv-scrollbar="content"
      data-searched-by-browser
    >
      <article className="office-document-page">
        <h1 dir="auto">{title}</h1>
        {lines.length === 0 && <p>{t('editor.office.noReadableText')}</p>}
        {lines.map((line, index) => (
          // oxlint-disable-next-line react/no-array-index-key -- the lines of one text
          <p key={index} dir="auto">
            {line}
          </p>
        ))}
        {truncatedLines && (
          <p role="note">{t('editor.office.firstExtractedLines', { count: MAX_OPEN_DOCUMENT_TEXT_LINES })}</p>
        )}
      </article>
    </div>
  );
}
