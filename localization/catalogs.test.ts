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

test.each(APP_LOCALES)('every message can be shown in %s', async (locale) => {
  expect(findProblems(await readMessages('en'), await readMessages(locale))).toEqual([]);
});

test('names what is wrong with a translation', () => {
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
  return { ...catalog, ...nativeCatalogs[`../../locales/native/${locale}.json`] };
}

function findProblems(english: LocaleCatalog, translation: LocaleCatalog): string[] {
  const wrong = Object.entries(english).flatMap(([id, source]) => {
    const message = translation[id];
    if (!message) return [`${id}: missing`];
    try {
      const expected = listPlaceholders(source);
      const found = listPlaceholders(message);
      return found === expected ? [] : [`${id}: has ${found} in place of ${expected}`];
    } catch (error) {
      return [`${id}: ${(error as Error).message}`];
    }
  });
  const superfluous = Object.keys(translation).filter((id) => !(id in english));
  return [...wrong, ...superfluous.map((id) => `${id}: not in English`)];
}

function listPlaceholders(message: string): string {
  const names = new Set(placeholdersIn(parse(message, { ignoreTag: true })));
  return [...names].toSorted().join(' ') || 'nothing';
}

function placeholdersIn(elements: readonly MessageFormatElement[]): string[] {
  return elements.flatMap((element) => {
    if (isLiteralElement(element) || isPoundElement(element)) return [];
    const options =
      isSelectElement(element) || isPluralElement(element) ? Object.values(element.options) : [];
    return [`{${element.value}}`, ...options.flatMap(({ value }) => placeholdersIn(value))];
  });
}
