/*
 * Draws a still miniature of the workbench, with a header, a file list, a Markdown editor and a
 * chat, in which the chosen fonts and sizes can be judged. It takes only the id of the Markdown
 * theme and reads no typography preferences, so those have to reach it through styles. The sample
 * text is put together from translated strings and handed to the Markdown preview, whose module is
 * loaded separately.
 */
import { ChevronDown, Folder, MessageSquare } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { useAppearance } from '#ui/appearance/appearance-root-provider.tsx';
import { FileGlyphIcon } from '#ui/kit/file-icons/file-icons.tsx';
import { lazyComponent } from '#ui/kit/lazy-component.tsx';
import './typography-preview.css';

/** The editor itself; it comes only when somebody looks at this page. */
const MarkdownPresentationPreview = lazyComponent(async () => {
  // The import has to stay dynamic: a static one of the same path would load the editor together
  // with this module.
  const module = await import('#ui/viewers/markdown/editor/markdown-presentation-preview.tsx');
  // The loader resolves to the component and not to the module object, unlike React's own lazy,
  // which wants a default export.
  return module.MarkdownPresentationPreview;
});

/**
 * Spread first wherever it is used, so that a later prop wins: the small arrow ends up with size
 * 14 and not 15. The icons are hidden from screen readers because a text stands beside each.
 */
const ICON = { size: 15, strokeWidth: 1.75, 'aria-hidden': true } as const;

/** A picture of the workbench that shows how text looks in each of its parts. */
export function TypographyPreview({ markdownThemeId }: { readonly markdownThemeId: string }): ReactNode {
  const { t } = useLocalization();
  const { fileIconTheme } = useAppearance();
  // Blank lines keep the three headings and the paragraph apart as blocks. The translation of the
  // bold words must not begin or end with a space, or Markdown would show the asterisks instead of
  // bold text.
  const sample = [
    `# ${t('settings.typography.preview.headingOne')}`,
    `## ${t('settings.typography.preview.headingTwo')}`,
    `### ${t('settings.typography.preview.headingThree')}`,
    `${t('settings.typography.preview.body')} **${t('settings.typography.preview.bold')}**`,
  ].join('\n\n');
  // The theme id is set only around the editor, so the header and the sidebars do not carry it.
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
          inert // a picture: the keys pass it by
          className="desktop-typography-preview-editor"
          data-mv-theme-surface="markdown"
          data-mv-theme-id={markdownThemeId}
        >
          <MarkdownPresentationPreview value={sample} ariaLabel={t('settings.typography.preview.editor')} />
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
