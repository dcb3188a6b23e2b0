import type { AppLocale } from '#shared/localization-contract.ts';

/** Numbers, times and lists as the language writes them. Options are those of the platform's own formatters. */
export interface LocaleFormatters {
  formatNumber(value: number | bigint, options?: Intl.NumberFormatOptions): string;
  /** Takes a date, milliseconds since 1970 or a text that `Date` reads. */
  formatDate(value: Date | number | string, options?: Intl.DateTimeFormatOptions): string;
  formatRelativeTime(
    value: number,
    unit: Intl.RelativeTimeFormatUnit,
    options?: Intl.RelativeTimeFormatOptions,
  ): string;
  formatList(values: readonly string[], options?: Intl.ListFormatOptions): string;
  /** For sorting texts. */
  getCollator(options?: Intl.CollatorOptions): Intl.Collator;
}

export function createLocaleFormatters(locale: AppLocale): LocaleFormatters {
  const numberFormat = reuse(Intl.NumberFormat);
  const dateFormat = reuse(Intl.DateTimeFormat);
  const relativeTimeFormat = reuse(Intl.RelativeTimeFormat);
  const listFormat = reuse(Intl.ListFormat);

  return Object.freeze({
    formatNumber: (value, options) => numberFormat(options).format(value),
    formatDate: (value, options) => dateFormat(options).format(new Date(value)),
    formatRelativeTime: (value, unit, options) => relativeTimeFormat(options).format(value, unit),
    formatList: (values, options) => listFormat(options).format(values),
    getCollator: reuse(Intl.Collator),
  } satisfies LocaleFormatters);

  /** Making one of the platform's formatters costs far more than using it. */
  function reuse<Options, Formatter>(Kind: new (locale: string, options?: Options) => Formatter) {
    const known = new Map<string | undefined, Formatter>();
    return (options?: Options): Formatter => {
      const key = JSON.stringify(options);
      const formatter = known.get(key) ?? new Kind(locale, options);
      known.set(key, formatter);
      return formatter;
    };
  }
}
