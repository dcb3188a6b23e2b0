/** The widths that somebody has chosen, by the document, the headings of a table, and its place among those with the same. */
const KEY = 'marrovek.editor.markdown-table-view-preferences.v1';
const MAX_STORED_LAYOUT_PREFERENCES = 300;

interface Preference {
  readonly updatedAt: number;
  readonly widths: readonly number[];
}

export function getTableKey(documentPath: string, headings: readonly string[], place: number): string | null {
  if (documentPath === '') return null;
  return JSON.stringify([documentPath, ...headings, ...(place === 0 ? [] : [place])]);
}

export function recallColumnWidths(key: string | null, columns: number): readonly number[] | null {
  const widths: unknown = key === null ? null : readPreferences()[key]?.widths;
  const isUsable = Array.isArray(widths) && widths.length === columns && widths.every((width) => width > 0);
  return isUsable ? (widths as number[]) : null;
}

/** @param formerKey Under which they were kept so far. */
export function rememberColumnWidths(
  key: string | null,
  widths: readonly number[] | null,
  formerKey: string | null,
): void {
  const preferences = readPreferences();
  if (formerKey !== null) delete preferences[formerKey];
  if (key !== null && widths) preferences[key] = { updatedAt: Date.now(), widths };
  const latest = Object.entries(preferences)
    .toSorted(([, one], [, other]) => other.updatedAt - one.updatedAt)
    .slice(0, MAX_STORED_LAYOUT_PREFERENCES);
  try {
    localStorage.setItem(KEY, JSON.stringify(Object.fromEntries(latest)));
  } catch {
    // Without room to keep them, they hold as long as the table is open.
  }
}

function readPreferences(): Record<string, Preference> {
  try {
    return { ...JSON.parse(localStorage.getItem(KEY) ?? '{}') };
  } catch {
    return {};
  }
}
