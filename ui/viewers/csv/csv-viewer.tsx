/*
 * Opens a delimited text in a frame with two modes, a table and a code editor for the source. The
 * delimiter is worked out first, since the size check counts cells with it, and the check then
 * picks the mode to begin with. Both modes take their text and the right to edit from the frame,
 * and report changes through its controls.
 */
import type { ReactNode } from 'react';
import { SeparateModelsBoundary, useOpenDocument } from '../../documents/open-document-context.tsx';
import { useMadeFor } from '../../kit/hooks/use-made-for.ts';
import { TextEditorFrame } from '../text/text-editor-frame.tsx';
import { TextViewCodeEditor } from '../text/text-view-code-editor.tsx';
import type { PresetViewerRenderContext } from '../viewer-contract.ts';
import { CsvTableEditor } from './csv-table-editor.tsx';
import { hasRowLongerThan, isWiderThan } from './delimited-text.ts';
import { getDelimitedTableDelimiter } from './delimiter.ts';

/** To lay out a wider table keeps the page busy for seconds. */
const MAX_SHOWN_COLUMNS = 100_000;
/** A field with millions of lines crashes it. */
const MAX_ROW_LENGTH = 1_000_000;

/** Shows comma-separated and similar texts as a table, or as they are written. */
export default function CsvViewer(context: PresetViewerRenderContext): ReactNode {
  const { document, content, canEdit, hideSourceView, documentNavigation = null } = context;
  const key = useOpenDocument()?.key ?? document.path;
  // Name and type alone can make this a tab, as the text itself suggests only commas or
  // semicolons. It belongs to the key below, so that renaming a.csv to a.tsv has the delimiter
  // read again.
  const isTabbed = getDelimitedTableDelimiter(document, '') === '\t';
  // Read once: a semicolon that somebody types cuts no cell in two.
  const delimiter = useMadeFor([key, isTabbed], () => getDelimitedTableDelimiter(document, content));
  // The key leaves out the content, so typing does not measure the whole text again. A row of
  // 100,000 cells still begins as a table, one of 100,001 as source.
  const isTooLarge = useMadeFor(
    [key],
    () =>
      isWiderThan(MAX_SHOWN_COLUMNS, content, delimiter) ||
      hasRowLongerThan(MAX_ROW_LENGTH, content, delimiter),
  );
  return (
    <TextEditorFrame
      documentId={document.path}
      documentVersion={document.version}
      content={content}
      nodeName={document.name}
      defaultMode={isTooLarge ? 'source' : 'live'}
      canEdit={canEdit}
      hideSourceView={hideSourceView}
      modeControlPlacement="pane-menu"
      liveScrollOwner="viewer"
      sourceSnapshotMode
      renderLive={(text, controls) => (
        <CsvTableEditor
          documentPath={document.path}
          content={text}
          nodeName={document.name}
          delimiter={delimiter}
          readOnly={!controls.canEdit}
          documentNavigation={documentNavigation}
          onSourceRevisionChange={controls.onSourceRevisionChange}
          onSnapshotPortChange={controls.onSnapshotPortChange}
          onViewItemsChange={controls.onViewItemsChange}
        />
      )}
      renderSource={(text, controls) => (
        <SeparateModelsBoundary>
          <TextViewCodeEditor
            content={text}
            nodeName={document.name}
            readOnly={!controls.canEdit}
            onSourceRevisionChange={controls.onSourceRevisionChange}
            onSnapshotPortChange={controls.onSnapshotPortChange}
          />
        </SeparateModelsBoundary>
      )}
    />
  );
}
