import { File } from 'lucide-react';
import type { ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '../kit/controls/button.tsx';
import { EmptyState } from '../kit/controls/empty-state.tsx';
import { definePresetViewer } from './preset-viewer.ts';
import type { EditorDocument, PresetViewerRenderContext } from './viewer-contract.ts';

type DocumentPlaceholderProps = Pick<PresetViewerRenderContext, 'document' | 'openExternalFile'> & {
  /** What else can be done about it. */
  readonly children?: ReactNode;
};

/** Stands for a document that no viewer can show. */
export function DocumentPlaceholder({
  document,
  openExternalFile,
  children,
}: DocumentPlaceholderProps): ReactNode {
  const { t } = useLocalization();
  const type = describeType(document);
  return (
    <section
      className="editor-state"
      role="status"
      aria-label={t('editor.preview.unavailableFor', { name: bidiIsolate(document.name) })}
    >
      <EmptyState
        icon={<File size={22} strokeWidth={1.75} aria-hidden />}
        title={document.name}
        description={type ? `${type} · ${t('editor.preview.binaryFile')}` : t('editor.preview.binaryFile')}
        action={
          <>
            {openExternalFile && (
              <Button onClick={() => void openExternalFile(document.path)}>
                {t('editor.openDefaultApp')}
              </Button>
            )}
            {children}
          </>
        }
      />
    </section>
  );
}

/** By its ending, else by what storage calls it. */
function describeType({ name, mimeType }: Pick<EditorDocument, 'name' | 'mimeType'>): string | null {
  // The ending needs a character other than a dot before its own dot: "a.tar.gz" gives "gz", while
  // ".gitignore" gives none and falls back to the MIME subtype.
  const [, ending] = /[^.]\.([^.]+)$/.exec(name) ?? [];
  const subtype = mimeType?.split('/')[1];
  // A subtype of "octet-stream" says nothing about the format, so the label is then left out.
  const type = ending ?? (subtype === 'octet-stream' ? undefined : subtype);
  return type ? type.toLocaleUpperCase() : null;
}

export const fallbackViewerContribution = definePresetViewer({
  id: 'document-placeholder',
  // Says yes to every document, so a match here is no sign that the content can be shown.
  match: () => true,
  render: (context) => <DocumentPlaceholder {...context} />,
});
