/*
 * Compares the messages of each locale with the English ones and searches them for slips in
 * punctuation, spacing and address. Both checks start from `readMessages`, which joins the app's
 * catalog with the native one, and both parse messages as ICU syntax instead of searching the raw
 * text. Problems are gathered in lists and compared with an empty one, so a failure names every
 * faulty message at once.
 */
import {
  isLiteralElement,
  isPluralElement,
  isPoundElement,
  isSelectElement,
  parse,
  type MessageFormatElement,
} from '@formatjs/icu-messageformat-parser';
import { expect, test } from 'vitest';
import { APP_LOCALES, type AppLocale } from '#shared/localization-contract.ts';
import { loadCatalog } from './load-catalog.ts';
import type { LocaleCatalog } from './message-catalog.ts';

const nativeCatalogs = import.meta.glob<LocaleCatalog>('../locales/native/*.json', {
  eager: true,
  import: 'default',
});

// English is compared with itself as well, which still finds empty messages and those that can't
// be parsed.
test.each(APP_LOCALES)('every message can be shown in %s', async (locale) => {
  expect(findProblems(await readMessages('en'), await readMessages(locale))).toEqual([]);
});

/** What `locales/README.md` rules out, as far as letters show it. X stands for a placeholder. */
const SLIPS: Readonly<Record<AppLocale, RegExp>> = {
  en: /[«»„]/,
  es: /[«»„]|^[^¿]*\?/,
  'pt-BR': /[«»„]/,
  fr: /[“”]|[^\u202f][?!;]|[^\u00a0](?:»|:(?!\/))|«[^\u00a0]/,
  de: /[«»”]|\S…|\b[Dd](?:u|ich|ir|eine?[mnrs]?)\b/,
  ja: /[“”]|[ぁ-ヿ一-鿿](?:\w| ?[?!:;,])|\w[ぁ-ヿ一-鿿]/,
  ko: /[「」]|X”?(?:[이가을를은는와과]|으?로)(?![가-힣])/,
  'zh-Hans': /[「」你您]|[一-鿿](?:\w| ?[?!:;,])|\w[一-鿿]/,
};

test.each(APP_LOCALES)(
  'quotation marks, spaces and the way to address people are right in %s',
  async (locale) => {
    // Whole entries are kept, so that a failure shows the id beside the message.
    const slips = Object.entries(await readMessages(locale)).filter(([, message]) => {
      const text = readAloud(parse(message, { ignoreTag: true }));
      // Straight quotes, three full stops and a space at the end are slips in every language; the
      // rest depends on the locale.
      return /['"]|\.{3}|\s$/.test(text) || SLIPS[locale].test(text);
    });
    expect(slips).toEqual([]);
  },
);

/**
 * `{n, plural, one {# file} other {# files}}` becomes `X files`. Only the `other` branch is read,
 * so a slip in another branch goes unnoticed here.
 */
function readAloud(elements: readonly MessageFormatElement[]): string {
  return elements
    .map((element) => {
      if (isLiteralElement(element)) return element.value;
      const isChoice = isSelectElement(element) || isPluralElement(element);
      // The parser rejects a choice without `other`, so the branch is there.
      return isChoice ? readAloud(element.options['other']!.value) : 'X';
    })
    .join('');
}

test('names what is wrong with a translation', () => {
  // `fine` yields no problem although its translation drops the number format: only names are
  // compared.
  const english = { lost: 'Lost', empty: 'Text', broken: '{a}', renamed: 'In {folder}', fine: '{a, number}' };
  const translation = { empty: '', broken: '{a', renamed: 'Dans l’{dossier}', fine: '{a}', old: 'Vieux' };
  expect(findProblems(english, translation)).toEqual([
    'lost: missing',
    'empty: missing',
    'broken: EXPECT_ARGUMENT_CLOSING_BRACE',
    'renamed: has {dossier} in place of {folder}',
    'old: not in English',
  ]);
});

async function readMessages(locale: AppLocale): Promise<LocaleCatalog> {
  const { catalog } = await loadCatalog(locale);
  // Where both catalogs have the same id, the native message wins.
  return { ...catalog, ...nativeCatalogs[`../locales/native/${locale}.json`]! };
}

function findProblems(english: LocaleCatalog, translation: LocaleCatalog): string[] {
  const wrong = Object.entries(english).flatMap(([id, source]) => {
    const message = translation[id];
    // An empty message counts as missing too.
    if (!message) return [`${id}: missing`];
    try {
      const expected = listPlaceholders(source);
      const found = listPlaceholders(message);
      return found === expected ? [] : [`${id}: has ${found} in place of ${expected}`];
    } catch (error) {
      // A message that can't be parsed becomes one finding and doesn't keep the others from being
      // checked.
      return [`${id}: ${(error as Error).message}`];
    }
  });
  const superfluous = Object.keys(translation).filter((id) => !(id in english));
  return [...wrong, ...superfluous.map((id) => `${id}: not in English`)];
}

function listPlaceholders(message: string): string {
  // Order and repetition don't matter, since a translation may need another word order: `{b} {a}
  // {b}` gives `{a} {b}`.
  const names = new Set(placeholdersIn(parse(message, { ignoreTag: true })));
  return [...names].toSorted().join(' ') || 'nothing';
}

function placeholdersIn(elements: readonly MessageFormatElement[]): string[] {
  return elements.flatMap((element) => {
    if (isLiteralElement(element) || isPoundElement(element)) return [];
    const options =
      isSelectElement(element) || isPluralElement(element) ? Object.values(element.options) : [];
    // A choice counts by its own name and by what its branches hold: `{n, plural, other {# in
    // {folder}}}` gives `{n}` and `{folder}`. The `#` adds nothing, as it stands for `n` again.
    return [`{${element.value}}`, ...options.flatMap(({ value }) => placeholdersIn(value))];
  });
}
