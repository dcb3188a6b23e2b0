import { SSF } from '@e965/xlsx';
import type { SourceCell } from './source-workbook.ts';
import type { SpreadsheetCellKind } from './workbook-model.ts';

export interface CellFormatter {
  readonly getCellDisplayValue: (cell: SourceCell) => string;
  readonly getSpreadsheetCellKind: (cell: SourceCell) => SpreadsheetCellKind;
}

const DAY_MS = 86_400_000;
/** Its day, month and hour have one digit, unless the language always writes two. */
const FIRST_HOUR = 3_600_000;

/** Writes values as their formats tell: with the separators, the short dates and the month names of the language. */
export function createCellFormatter(locale: string, countsFrom1904: boolean): CellFormatter {
  const parts = new Intl.NumberFormat(locale).formatToParts(-1_234_567.8);
  const findPart = (type: string, otherwise: string) =>
    parts.find((part) => part.type === type)?.value ?? otherwise;
  const [group, decimal] = [findPart('group', ','), findPart('decimal', '.')];
  const options = { date1904: countsFrom1904 };
  const localizeDates = createDateLocalizer(locale);
  const names = createNames(locale);
  const known = new Map<string | number, { readonly code: string; readonly isDate: boolean }>();

  function findFormat(format: string | number) {
    let found = known.get(format);
    if (!found) {
      const written =
        typeof format === 'string' ? format : ((SSF.get_table() as Record<number, string>)[format] ?? '');
      const code = written.replace(/^General(?=[^;])/i, '""$&'); // else the unit behind it would be missing
      const isDate = isDateFormat(code);
      found = { code: isDate ? localizeDates(code) : code, isDate };
      known.set(format, found);
    }
    return found;
  }

  const toDate = (days: number) => new Date(Math.round((days - (countsFrom1904 ? 24_107 : 25_569)) * DAY_MS));

  function formatNumber(value: number, format: string | number): string {
    const { code, isDate } = findFormat(format);
    if (isDate) {
      const date = toDate(value);
      const text = tryFormat(names(code, date), value, options);
      return text ?? new Intl.DateTimeFormat(locale, { timeZone: 'UTC' }).format(date);
    }
    // A price of 1.005 is stored as a little less, and would lose a cent.
    const written = Number.isInteger(value) ? value : value * (1 + Number.EPSILON);
    const text = tryFormat(code || format, written, options) ?? tryFormat('General', written, options)!;
    return text.replace(/\d[\d,]*(?:\.\d+)?|\.\d+/g, (digits) =>
      digits.replace(/[,.]/g, (separator) => (separator === ',' ? group : decimal)),
    );
  }

  /** For a number as somebody else's program wrote it: only its value tells which sign stood before the decimals. */
  function adoptSeparators(text: string, value: number): string {
    const [digits = ''] = /\d(?:[\d\s.,'’]*\d)?/.exec(text) ?? [];
    const point = ['.', ','].find((sign) => {
      const [whole = '', decimals = '', ...more] = digits.split(sign);
      const written = Number(`${whole.replace(/\D/g, '')}.${decimals}`);
      const isShare = text.includes('%');
      const rounding = 0.51 * 10 ** -decimals.length;
      return more.length === 0 && Math.abs(written - Math.abs(value) * (isShare ? 100 : 1)) <= rounding;
    });
    if (point === undefined) return text;
    return text.replace(
      digits,
      digits.replace(/\D/g, (sign) => (sign === point ? decimal : group)),
    );
  }

  return {
    getCellDisplayValue({ value, text, format, formula, isError }) {
      if (value === null) return formula === null ? '' : `=${formula}`;
      if (text !== undefined) return typeof value === 'number' ? adoptSeparators(text, value) : text;
      if (typeof value === 'number') return formatNumber(value, format);
      if (typeof value === 'boolean') return value ? 'TRUE' : 'FALSE';
      const { code } = findFormat(format);
      const isPlain = isError || code === '' || code === 'General' || code === '@';
      return isPlain ? value : (tryFormat(code, value, options) ?? value);
    },
    getSpreadsheetCellKind({ value, format, formula, isError }) {
      if (value === null) return formula === null ? 'blank' : 'text';
      if (isError) return 'error';
      if (typeof value === 'boolean') return 'boolean';
      if (typeof value === 'string') return 'text';
      return findFormat(format).isDate ? 'date' : 'number';
    },
  };
}

/** One with a place for digits is for numbers, whatever its letters are; but seconds have decimals. */
function isDateFormat(code: string): boolean {
  const signs = code.replace(/"[^"]*"|\\.|\[[^\]]*\]/g, '');
  return code !== '' && (SSF.is_date(code) as boolean) && !/(?<![s.0])[0#?]/.test(signs);
}

/** Null for a format that nobody understands. Many programs leave out the signs that plain letters should have. */
function tryFormat(format: string | number, value: string | number, options: object): string | null {
  const mended = String(format)
    .replace(/\\? (?=%)/g, '')
    .replace(/([dmy])\.(?!0)/gi, '$1\\.');
  for (const candidate of [format, mended]) {
    try {
      return SSF.format(candidate, value, options) as string;
    } catch {
      // the next one
    }
  }
  return null;
}

/**
 * Workbooks store a short date as in America, also with a time behind it, the sign between day and month as a slash, and
 * the long date and the time of the system by a number: their programs show those of the country.
 */
function createDateLocalizer(locale: string): (format: string) => string {
  const split = (options: Intl.DateTimeFormatOptions) =>
    new Intl.DateTimeFormat(locale, { ...options, timeZone: 'UTC' }).formatToParts(FIRST_HOUR);
  const shortDate = split({ dateStyle: 'short' });
  const separator = shortDate.find(({ type }) => type === 'literal')!.value;
  return (format) => {
    if (/^\[\$-F800\]/i.test(format)) return writeFormat(split({ dateStyle: 'full' }));
    if (/^\[\$-F400\]/i.test(format)) return writeFormat(split({ timeStyle: 'medium' }));
    const code = format
      .replace(/^\[\$-[^\]]*\]/, '') // a language, of which a name of a month alone would keep the dollar
      .replace(/^m\/d\/yy(?!y)/i, () => writeFormat(shortDate));
    if (/m\/d/i.test(code)) return code; // with other signs, the month would pass for the day
    return code.replace(/"[^"]*"|\\.|\[[^\]]*\]|AM\/PM|A\/P|\//gi, (sign) =>
      sign === '/' ? `"${separator}"` : sign,
    );
  };
}

function writeFormat(parts: readonly Intl.DateTimeFormatPart[]): string {
  const signs: Partial<Record<Intl.DateTimeFormatPartTypes, string>> = {
    weekday: 'dddd',
    year: 'yyyy',
    dayPeriod: 'AM/PM',
  };
  return parts
    .map(({ type, value }) => {
      if (type === 'literal') return `"${value}"`;
      return signs[type] ?? type[0]!.repeat(/^\d+$/.test(value) ? value.length : 4);
    })
    .join('');
}

/** Puts the names of months and days in the place of their signs, for languages other than English. */
function createNames(locale: string): (format: string, date: Date) => string {
  if (/^en\b/.test(locale)) return (format) => format;
  const format = (date: Date, options: Intl.DateTimeFormatOptions) =>
    new Intl.DateTimeFormat(locale, { ...options, timeZone: 'UTC' }).format(date);
  const known = new Map<string, string>();
  return (code, date) =>
    code.replace(/"[^"]*"|\\.|\[[^\]]*\]|m{3,5}|d{3,4}/gi, (sign) => {
      const kind = sign.toLowerCase();
      if (!/^[md]+$/.test(kind)) return sign;
      const isMonth = kind.startsWith('m');
      const key = `${kind}${isMonth ? date.getUTCMonth() : date.getUTCDay()}`;
      const length = ({ 3: 'short', 5: 'narrow' } as const)[kind.length] ?? 'long';
      const name = known.get(key) ?? format(date, isMonth ? { month: length } : { weekday: length });
      known.set(key, name);
      return `"${name}"`;
    });
}
