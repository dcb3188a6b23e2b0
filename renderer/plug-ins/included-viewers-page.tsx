/*
 * Lists the built-in viewers with the file extensions that each one opens. The fixed table groups
 * viewers into rows, and the extensions of a row are gathered from the shared list of file formats
 * on each render, so a format added there shows up here by itself. The page has two forms: a plain
 * list, or a search page whose field filters the rows by label and extension.
 */
import {
  AppWindow,
  Clapperboard,
  Code,
  Database,
  FileText,
  Globe,
  Image,
  Map,
  NotebookText,
  Presentation,
  Search,
  Table,
} from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { FILE_FORMATS, type ViewerId } from '#ui/core/file-formats.ts';
import { holdsWords } from '#ui/core/holds-words.ts';
import { Input } from '#ui/kit/controls/field.tsx';
import { StatusBadge } from '#ui/kit/controls/status-badge.tsx';
import { DesktopSettingsSubsection, SettingsPage, SettingsRow } from '../settings/settings-parts.tsx';
import { nameFormats } from './name-formats.ts';

/** By the names of their texts. What each opens stands in the list of file formats. */
const INCLUDED_VIEWERS = [
  { id: 'notes', icon: NotebookText, viewers: ['markdown-editor'] },
  { id: 'code', icon: Code, viewers: ['plain-text', 'monaco-code', 'json-table'] },
  { id: 'tables', icon: Table, viewers: ['csv-table'] },
  { id: 'office', icon: Presentation, viewers: ['office-preview'] },
  { id: 'pdf', icon: FileText, viewers: ['pdf-preview'] },
  { id: 'pictures', icon: Image, viewers: ['image-preview'] },
  { id: 'media', icon: Clapperboard, viewers: ['audio-preview', 'video-preview'] },
  { id: 'webPages', icon: Globe, viewers: ['html-artifact'] },
  { id: 'databases', icon: Database, viewers: ['database-preview'] },
  { id: 'maps', icon: Map, viewers: ['context-map-viewer'] },
  { id: 'apps', icon: AppWindow, viewers: ['app-preview'] },
] as const satisfies readonly { readonly viewers: readonly ViewerId[]; readonly [name: string]: unknown }[];

/**
 * Counts rows, not viewers: the code row stands for three viewers but adds one. A search doesn't
 * change it.
 */
export const INCLUDED_VIEWER_COUNT = INCLUDED_VIEWERS.length;

interface IncludedViewersPageProps {
  /** With a field that finds the viewer for a kind of file. */
  readonly isSearched: boolean;
}

/** The viewers that need no pack. */
export function IncludedViewersPage({ isSearched }: IncludedViewersPageProps): ReactNode {
  const { t } = useLocalization();
  // The hook runs in both forms, since hooks must be called in the same order on every render. In
  // the plain form there is no field, so the query keeps its first value.
  const [query, setQuery] = useState('');
  const rows = INCLUDED_VIEWERS.map(({ id, icon: Icon, viewers }) => {
    // The ids are literal types, thanks to "as const", so this can only name a text of one of the
    // rows. A new row needs a text of its own.
    const label = t(`plugins.included.${id}`);
    // A format belongs to the viewer that opens it by default. The media row, for example, takes
    // the extensions of all audio-preview formats, then those of all video-preview formats.
    // Formats without extensions add nothing.
    const extensions = viewers.flatMap((viewer) =>
      FILE_FORMATS.filter(({ defaultViewer }) => defaultViewer === viewer).flatMap(
        (format) => format.extensions ?? [],
      ),
    );
    return { id, label, extensions, icon: <Icon size={15} strokeWidth={1.75} aria-hidden /> };
  })
    .filter(({ label, extensions }) => holdsWords([label, ...extensions].join(' '), query))
    .map(({ id, icon, label, extensions }) => (
      <SettingsRow key={id} icon={icon} label={label} detail={nameFormats(extensions)}>
        {isSearched && <StatusBadge>{t('plugins.includedStatus')}</StatusBadge>}
      </SettingsRow>
    ));
  if (!isSearched) {
    return (
      <SettingsPage title={t('plugins.section.included')} detail={t('plugins.includedDetail')}>
        {rows}
      </SettingsPage>
    );
  }
  // A search without a match puts a sentence in place of the rows, while the field stays.
  return (
    <SettingsPage title={t('plugins.section.discover')} detail="">
      <Input
        type="search"
        leadingIcon={<Search size={14} strokeWidth={1.75} aria-hidden />}
        placeholder={t('plugins.search')}
        aria-label={t('plugins.search')}
        value={query}
        onChange={({ target }) => setQuery(target.value)}
      />
      <DesktopSettingsSubsection title={t('plugins.official')}>
        {rows.length > 0 ? rows : <p className="desktop-utility-empty">{t('plugins.noMatches')}</p>}
      </DesktopSettingsSubsection>
    </SettingsPage>
  );
}
