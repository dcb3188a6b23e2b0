import { File } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '../kit/controls/button.tsx';
import { EmptyState } from '../kit/controls/empty-state.tsx';
import { definePresetViewer } from './preset-viewer.ts';
import type { PresetViewerRenderContext } from './viewer-contract.ts';

/** Stands for a document that no viewer can show. */
function DocumentPlaceholder({ document, openExternalFile }: PresetViewerRenderContext): ReactNode {
  const { t } = useLocalization();
  return (
    <EmptyState
      icon={<File size={22} strokeWidth={1.75} aria-hidden />}
      title={document.name}
      description={t('editor.preview.binaryFile')}
      action={
        openExternalFile && (
          <Button onClick={() => void openExternalFile(document.path)}>{t('editor.openDefaultApp')}</Button>
        )
      }
    />
  );
}

export const fallbackViewerContribution = definePresetViewer({
  id: 'document-placeholder',
  match: () => true,
  render: (context) => <DocumentPlaceholder {...context} />,
});
