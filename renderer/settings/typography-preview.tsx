import { ChevronDown, Folder, MessageSquare } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { useAppearance } from '#ui/appearance/appearance-root-provider.tsx';
import { FileGlyphIcon } from '#ui/kit/file-icons/file-icons.tsx';
import './typography-preview.css';

const ICON = { size: 15, strokeWidth: 1.75, 'aria-hidden': true } as const;

/** A picture of the workbench that shows how text looks in each of its parts. */
export function TypographyPreview({ markdownThemeId }: { readonly markdownThemeId: string }): ReactNode {
  const { t } = useLocalization();
  const { fileIconTheme } = useAppearance();
  return (
    <section className="desktop-typography-preview" aria-label={t('settings.typography.preview.ariaLabel')}>
      <div className="desktop-typography-preview-workspace">
        <div className="desktop-typography-preview-header">
          <Folder {...ICON} />
          MarroVek
        </div>
        <div
          role="group"
          className="desktop-typography-preview-sidebar desktop-typography-preview-left"
          aria-label={t('settings.typography.preview.leftSidebar')}
        >
          <strong>{t('shell.navigation.files')}</strong>
          <div className="desktop-typography-preview-file">
            <ChevronDown {...ICON} size={14} />
            <span>MarroVek</span>
          </div>
          <div className="desktop-typography-preview-file is-nested is-selected">
            <FileGlyphIcon name="Notes.md" theme={fileIconTheme} />
            <span>Notes</span>
          </div>
          <div className="desktop-typography-preview-file is-nested">
            <FileGlyphIcon name="Ideas.md" theme={fileIconTheme} />
            <span>Ideas</span>
          </div>
        </div>
        <div
          className="desktop-typography-preview-editor"
          role="document"
          aria-label={t('settings.typography.preview.editor')}
          data-mv-theme-surface="markdown"
          data-mv-theme-id={markdownThemeId}
          data-mv-typography-role="content"
        >
          <h1>{t('settings.typography.preview.headingOne')}</h1>
          <h2>{t('settings.typography.preview.headingTwo')}</h2>
          <h3>{t('settings.typography.preview.headingThree')}</h3>
          <p className="desktop-typography-preview-body">
            {t('settings.typography.preview.body')} <strong>{t('settings.typography.preview.bold')}</strong>
          </p>
        </div>
        <div
          role="group"
          className="desktop-typography-preview-sidebar desktop-typography-preview-right"
          aria-label={t('settings.typography.preview.rightSidebar')}
        >
          <strong>
            <MessageSquare {...ICON} />
            {t('settings.typography.preview.chat')}
          </strong>
          <div className="desktop-typography-preview-message">
            <span className="desktop-typography-preview-meta">{t('agent.name')}</span>
            {t('settings.typography.preview.message')}
          </div>
        </div>
      </div>
    </section>
  );
}
