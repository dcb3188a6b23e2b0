import { createKeptEntries } from '../../core/kept-entries.ts';
import type { DelimitedTextDelimiter } from './delimited-text.ts';

/** How somebody looks at a table. None of it is in the file. */
interface CsvViewPreferences {
  readonly firstRecordAsHeader?: boolean;
  readonly showRowNumbers?: boolean;
  readonly columnLayout?: CsvColumnLayout;
}

export interface CsvColumnLayout {
  readonly delimiter: DelimitedTextDelimiter;
  readonly columnCount: number;
  /** By the place of the column, only those that somebody has chosen. */
  readonly widths: Readonly<Record<number, number>>;
}

const preferences = createKeptEntries<CsvViewPreferences>('marrovek.editor.csv-view-preferences.v1', 200);

/** @param documentId Null for a document that has no place of its own. */
export function readCsvViewPreferences(documentId: string | null): CsvViewPreferences {
  return (documentId !== null && preferences.get(documentId)) || {};
}

export function writeCsvViewPreferences(documentId: string | null, changed: CsvViewPreferences): void {
  if (documentId !== null) preferences.keep(documentId, { ...preferences.get(documentId), ...changed });
}
