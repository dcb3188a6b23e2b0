import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import { DocumentPlaceholder } from '#ui/viewers/document-placeholder.tsx';
import { DocumentSurfacePending } from '#ui/viewers/surface/document-surface-pending.tsx';
import type { EditorDocument, ViewerEnvironment } from '#ui/viewers/viewer-contract.ts';
import { describePluginsFeedback, usePackActions } from './use-pack-actions.ts';
import type { ViewerPackPort } from './viewer-packs.ts';

interface ViewerPackFallbackProps {
  readonly packs: ViewerPackPort;
  /** False until the installed packs are known: one of them may show the document. */
  readonly isKnown: boolean;
  readonly document: EditorDocument;
  readonly openExternalFile: ViewerEnvironment['openExternalFile'];
}

/** For a document that neither a built-in viewer nor a pack can show. One that is installed here shows it at once. */
export function DesktopViewerPackFallback({
  packs,
  isKnown,
  document,
  openExternalFile,
}: ViewerPackFallbackProps): ReactNode {
  const { t } = useLocalization();
  const { busy, feedback, install } = usePackActions(packs);
  if (!isKnown) return <DocumentSurfacePending label={t('editor.loadingFile')} />;
  const isFailure = feedback?.code === 'operation-failed';
  return (
    <DocumentPlaceholder document={document} openExternalFile={openExternalFile}>
      <Button disabled={busy !== null} title={t('plugins.pickFiles')} onClick={install}>
        {t(busy === null ? 'plugins.installFromFile' : 'plugins.installing')}
      </Button>
      {feedback && (
        <p role={isFailure ? 'alert' : 'status'}>
          {
            isFailure
              ? describePluginsFeedback(feedback, t)
              : t('workspace.viewerPack.install.otherFormats') /* else it would show the document by now */
          }
        </p>
      )}
    </DocumentPlaceholder>
  );
}
