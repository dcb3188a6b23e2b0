/*
 * Formats messages through a German catalog with an English one behind it, and collects what the
 * formatter reports on the way. The German entries differ on purpose: one is sound, one is missing
 * and one cannot be parsed.
 */
import { expect, test, vi } from 'vitest';
import { createMessageFormatter } from './message-formatter.ts';

const english = {
  files: '{count, plural, one {# file} other {# files}}',
  onlyEnglish: '{count, plural, one {# folder} other {# folders}}',
  broken: 'Sound',
  tag: 'Press <b>{key}</b>',
  unavailable: 'Unavailable.',
};
const german = {
  files: '{count, plural, one {# Datei} other {# Dateien}}',
  broken: '{count, plural, one {',
  tag: '<b>{key}</b> drücken',
  unavailable: 'Nicht verfügbar.',
};

test('falls back from the language to English to the text for unavailable messages, and reports each once', () => {
  const onDiagnostic = vi.fn();
  const t = createMessageFormatter<string>({
    locale: 'de',
    catalog: german,
    fallbackCatalog: english,
    unavailableId: 'unavailable',
    onDiagnostic,
  });
  // The second round must give the same texts again and add no report.
  for (let time = 0; time < 2; time += 1) {
    expect(t('files', { count: 1234 })).toBe('1.234 Dateien');
    // The comma shows that a fallback text also gets English number rules; German ones would give
    // 1.234.
    expect(t('onlyEnglish', { count: 1234 })).toBe('1,234 folders');
    expect(t('broken')).toBe('Sound');
    expect(t('tag', { key: 'F1' })).toBe('<b>F1</b> drücken');
    expect(t('files')).toBe('Nicht verfügbar.'); // without its value, it can be formatted in no language
    expect(t('nowhere')).toBe('Nicht verfügbar.');
  }
  // The message files fails in both languages but stands here once, because a report is known by
  // its code and message id, without the language.
  const reports = onDiagnostic.mock.calls.map(([{ code, messageId }]) => `${code} ${messageId}`);
  expect(reports).toEqual([
    'missing-message onlyEnglish',
    'invalid-message broken',
    'invalid-message files',
    'missing-message nowhere',
  ]);
});
