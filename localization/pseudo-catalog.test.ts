/*
 * Checks that pseudo messages change the letters people read but keep names, placeholders, plural
 * syntax and tags, and that the formatter can work with them.
 */
import { expect, test } from 'vitest';
import english from './catalogs/en.ts';
import { createMessageFormatter } from './message-formatter.ts';
import { createPseudoCatalog, createPseudoMessage } from './pseudo-catalog.ts';

// Names count in their exact case: "github" is rewritten letter by letter, while "Gitter" keeps
// its first three letters as the name Git.
test.each([
  ['Open file', 'expanded-ltr', '⟦ÓÖþéëñ ƒíïľéë⟧'],
  ['Push to GitHub', 'expanded-ltr', '⟦Þúüšħ ţóö GitHub⟧'],
  ['github, Gitter', 'expanded-ltr', '⟦ğíïţħúüƀ, Gitţéëř⟧'],
  ['Open', 'mirrored-rtl', '\u2067⟦وپهن⟧\u2069'],
  [
    '{count, plural, one {# file} other {# files}} in <b>{folder}</b>',
    'expanded-ltr',
    '⟦{count, plural, one {# ƒíïľéë} other {# ƒíïľéëš}} íïñ <b>{folder}</b>⟧',
  ],
] as const)('rewrites %j (%s)', (message, mode, pseudo) => {
  expect(createPseudoMessage(message, mode)).toBe(pseudo);
});

// The fallback catalog is empty, so the text cannot come from plain English.
test('a pseudo catalog takes the place of the English one', () => {
  const catalog = createPseudoCatalog(english, 'expanded-ltr');
  const t = createMessageFormatter({
    locale: 'en',
    catalog,
    fallbackCatalog: {},
    unavailableId: 'common.messageUnavailable',
  });
  expect(t('workspace.restoring.ariaLabel')).toBe('⟦ÓÖþéëñíïñğ ýóöúüř þřóöĵéëçţ⟧');
});
