import { useSyncExternalStore, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { TextEditorFrame, type TextEditorControls } from '../text/text-editor-frame.tsx';
import { TextViewCodeEditor } from '../text/text-view-code-editor.tsx';
import type { PresetViewerRenderContext } from '../viewer-contract.ts';
import './html-viewer.css';
import { HtmlPreviewFrame } from './preview/html-preview-frame.tsx';
import { useHtmlModel } from './use-html-model.ts';

/** Shows a web page as it looks, or as it is written. */
export default function HtmlViewer(context: PresetViewerRenderContext): ReactNode {
  const { document, content, canEdit, hideSourceView } = context;
  const { t } = useLocalization();
  return (
    <TextEditorFrame
      documentId={document.path}
      documentVersion={document.version}
      content={content}
      nodeName={document.name}
      defaultMode="live"
      canEdit={canEdit}
      hideSourceView={hideSourceView}
      modeControlPlacement="pane-menu"
      liveModeLabel={t('editor.html.showPage')}
      sourceModeLabel={t('editor.html.showCode')}
      liveScrollOwner="viewer"
      sourceSnapshotMode
      renderLive={(text, controls) => <Page {...context} content={text} controls={controls} />}
      renderSource={(text, controls) => (
        <TextViewCodeEditor
          content={text}
          nodeName={document.name}
          language="html"
          readOnly={!controls.canEdit}
          onSourceRevisionChange={controls.onSourceRevisionChange}
          onSnapshotPortChange={controls.onSnapshotPortChange}
        />
      )}
    />
  );
}

interface PageProps extends PresetViewerRenderContext {
  readonly controls: TextEditorControls;
}

function Page({ document, content, fileUrl, htmlTrustMode, controls }: PageProps): ReactNode {
  const model = useHtmlModel(content, controls);
  const text = useSyncExternalStore(
    (listener) => model.subscribeTransactions(listener),
    () => model.readSnapshot().content,
  );
  return (
    <HtmlPreviewFrame
      path={document.path}
      title={document.name}
      content={text}
      fileUrl={fileUrl ?? null}
      trustMode={htmlTrustMode}
    />
  );
}
