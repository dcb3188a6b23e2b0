/*
 * Loads the catalog of native texts for a locale and makes a translator from it. A catalog is
 * checked completely before it is returned, and the translator always has the built-in English
 * texts behind it. Loading can therefore fail for a locale, while a translator for English needs
 * no file.
 */
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { DEFAULT_APP_LOCALE } from '#localization/locale-manifest.ts';
import type { LocaleCatalog } from '#localization/message-catalog.ts';
import type { NativeMessageId } from '#localization/message-ids.ts';
import { createMessageFormatter, type MessageFormatter } from '#localization/message-formatter.ts';
import type { AppLocale } from '#shared/localization-contract.ts';
import english from '../../locales/native/en.json';

/** The text of a menu, a dialog or another native surface. */
export type NativeTranslator = MessageFormatter<NativeMessageId>;

/** English is part of the program: whatever happens to the files, every text can be shown. */
const ENGLISH_NATIVE_CATALOG: LocaleCatalog = english;

/**
 * Rejects when the file is missing, is not JSON or has an entry of the wrong kind; choosing
 * another locale then is up to the caller.
 */
export async function loadNativeCatalog(localesRoot: string, locale: AppLocale): Promise<LocaleCatalog> {
  if (locale === DEFAULT_APP_LOCALE) return ENGLISH_NATIVE_CATALOG;
  const text = await readFile(path.join(localesRoot, 'native', `${locale}.json`), 'utf8');
  const catalog: unknown = JSON.parse(text);
  if (typeof catalog !== 'object' || catalog === null || Array.isArray(catalog)) {
    throw new Error(`Native locale catalog ${locale} is invalid.`);
  }
  // One bad entry refuses the whole catalog. An empty text counts as bad, since it would show as a
  // blank menu item or button.
  for (const [messageId, message] of Object.entries(catalog)) {
    if (typeof message !== 'string' || message === '') {
      throw new Error(`Native locale message ${messageId} in ${locale} is invalid.`);
    }
  }
  return catalog as LocaleCatalog;
}

export function createNativeTranslator(locale: AppLocale, catalog: LocaleCatalog): NativeTranslator {
  return createMessageFormatter<NativeMessageId>({
    locale,
    catalog,
    fallbackCatalog: ENGLISH_NATIVE_CATALOG,
    unavailableId: 'native.messageUnavailable',
    onDiagnostic({ code, messageId = '', error }) {
      // A text that only the locale lacks stays quiet, because English stands in for it. An id
      // that English lacks too is worth a warning.
      if (code === 'invalid-message') {
        console.warn(`Unable to format native localization message: ${messageId}`, error);
      } else if (!(messageId in ENGLISH_NATIVE_CATALOG)) {
        console.warn(`Missing native localization message: ${messageId}`);
      }
    },
  });
}
