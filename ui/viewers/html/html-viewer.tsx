/*
 * Shows an HTML document either live or as source, inside a shared text editor frame. The live
 * side is `Page`, which puts up the visual surface if the page may be edited and falls back to a
 * preview otherwise. Surface and preview work on the same model from `useHtmlModel`, so changes by
 * others reach both. When the surface reports that it can't handle the text, `Page` shows a notice
 * over the preview and listens to the model until the text can be edited again.
 */
import { useLayoutEffect, useState, useSyncExternalStore, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { TextViewDocumentModel } from '../../documents/models/text-view-document-model.ts';
import { hasConflictMarkers } from '../conflicts/conflict-markers.ts';
import { ConflictsOf } from '../conflicts/use-conflict-banner.tsx';
import { SourceEditor } from '../text/source-editor.tsx';
import { TextEditorFrame, type TextEditorControls } from '../text/text-editor-frame.tsx';
import type { PresetViewerRenderContext } from '../viewer-contract.ts';
import './html-viewer.css';
import { HtmlPreviewFrame, type HtmlPreviewFrameProps } from './preview/html-preview-frame.tsx';
import { parseHtmlSource } from './source/source-index.ts';
import { useHtmlModel } from './use-html-model.ts';
import { HtmlVisualSurface } from './visual/html-visual-surface.tsx';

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
        <SourceEditor content={text} nodeName={document.name} language="html" controls={controls} />
      )}
    />
  );
}

/**
 * `content` is the text handed over by the editor frame: it is set after the spread context and so
 * replaces the one in there.
 */
interface PageProps extends PresetViewerRenderContext {
  readonly controls: TextEditorControls;
}

/** Edited as it looks where that is possible, else to look at. */
function Page({ document, content, fileUrl = null, htmlTrustMode, controls }: PageProps): ReactNode {
  const { path, name } = document;
  // Taken from the controls, although the context in the props has a `canEdit` as well.
  const { canEdit } = controls;
  const { t } = useLocalization();
  // Set by the surface, and cleared only by the effect below once the text can be edited again.
  const [isUnsupported, setUnsupported] = useState(false);
  const { model, registerPrepare } = useHtmlModel(path, content, controls);
  useLayoutEffect(() => {
    // While the surface is up it reports trouble itself, so there is nothing to listen for.
    if (!isUnsupported) return;
    // A program may have been in the middle of writing it, and the rest comes at any moment.
    return model.subscribeTransactions(({ docChanged, state }) => {
      // Parsing reads the whole text, so transactions that leave it alone are skipped. After
      // `<p>Boats</p><ma` a transaction that completes `<main></main>` brings the surface back.
      if (docChanged && parseHtmlSource(state.doc.toString(), path).editable) setUnsupported(false);
    });
  }, [isUnsupported, model, path]);
  // Switching takes one of the two out of the tree, so a surface that comes back starts with fresh
  // state of its own.
  if (canEdit && !isUnsupported) {
    return (
      <HtmlVisualSurface
        model={model}
        path={path}
        title={name}
        fileUrl={fileUrl}
        canEdit={canEdit}
        registerPrepare={registerPrepare}
        onUnavailable={() => setUnsupported(true)}
      />
    );
  }
  // The conflict banner doesn't depend on the notice: whoever may only read sees the conflicts
  // too, with `canEdit` false.
  return (
    <>
      {hasConflictMarkers(content) && <ConflictsOf model={model} canEdit={canEdit} />}
      {isUnsupported && (
        <p className="html-notice" role="alert">
          {t('editor.html.unsupported')}
        </p>
      )}
      <Preview path={path} title={name} fileUrl={fileUrl} trustMode={htmlTrustMode} model={model} />
    </>
  );
}

/**
 * Leaves out `content`, because the preview reads its text from the model.
 */
interface PreviewProps extends Omit<HtmlPreviewFrameProps, 'content'> {
  readonly model: TextViewDocumentModel;
}

/** Follows what others write. */
function Preview({ model, ...frame }: PreviewProps): ReactNode {
  // The snapshot is a string and is compared by value, so a transaction that doesn't change the
  // text causes no new render.
  const text = useSyncExternalStore(
    (listener) => model.subscribeTransactions(listener),
    () => model.readSnapshot().content,
  );
  return <HtmlPreviewFrame {...frame} content={text} />;
}
