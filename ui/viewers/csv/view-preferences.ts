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

export function readCsvViewPreferences(documentId: string): CsvViewPreferences {
  return preferences.get(documentId) ?? {};
}

export function writeCsvViewPreferences(documentId: string, changed: CsvViewPreferences): void {
  preferences.keep(documentId, { ...preferences.get(documentId), ...changed });
}
