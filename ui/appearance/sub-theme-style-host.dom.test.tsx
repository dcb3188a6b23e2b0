/*
 * Renders SubThemeStyleHost into a detached element and reads what arrives in the document head.
 * The first test draws the same root four times, so each step starts from the styles that the step
 * before has left. The second compares the first-paint colours of a built-in theme with the shared
 * fallback.
 */
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import {
  FALLBACK_SUB_THEME_FIRST_PAINT,
  FALLBACK_SUB_THEME_ID,
  type ColorMode,
} from '#shared/appearance/sub-theme-first-paint.ts';
import { BUILTIN_SUB_THEMES } from './builtin-sub-themes.ts';
import { DEFAULT_MARKDOWN_PRESENTATION } from './markdown-presentation.ts';
import { SubThemeStyleHost } from './sub-theme-style-host.tsx';

const hosted = () => [...document.head.querySelectorAll<HTMLElement>('[data-mv-sub-theme-style]')];
const keys = () => hosted().map(({ dataset }) => dataset['mvSubThemeStyle']);

test('the head holds the styles of the sub-theme in use, and only those', () => {
  const root = createRoot(document.createElement('div'));
  const show = (id: string, colorMode: ColorMode, presentation = {}) =>
    flushSync(() =>
      root.render(
        <SubThemeStyleHost
          subTheme={BUILTIN_SUB_THEMES.find((theme) => theme.id === id)!}
          colorMode={colorMode}
          markdownPresentation={{ ...DEFAULT_MARKDOWN_PRESENTATION, ...presentation }}
        />,
      ),
    );

  show('default.warm', 'light');
  expect(keys()).toEqual(['default.warm:light:application']);
  const [style] = hosted();
  show('default.warm', 'light', { headingScale: 'large', strongWeight: 'heavy' });
  // The keys have not changed, so React keeps the same element and adds the user's rule after it.
  expect(hosted()[0]).toBe(style);
  expect(hosted()[1]?.textContent).toBe(`@layer appearance-overrides {
[data-mv-appearance-root][data-sub-theme-id] {
  --mv-user-md-h1-size: 34px;
  --mv-user-md-h2-size: 26px;
  --mv-user-md-h3-size: 21px;
  --mv-user-md-strong-weight: 700;
}
}`);
  show('default.newspaper', 'dark');
  expect(keys()).toEqual(
    ['application', 'markdown', 'csv'].map((target) => `default.newspaper:dark:${target}`),
  );
  // A large heading scale gives a rule of its own, so an empty head shows that a missing variant
  // drops that rule too.
  show('windows-xp.luna-blue', 'dark', { headingScale: 'large' });
  expect(keys()).toEqual([]);
  root.unmount();
});

test('a new window has the colours of the theme that most pages show', () => {
  const fallback = BUILTIN_SUB_THEMES.find(({ id }) => id === FALLBACK_SUB_THEME_ID);
  expect(fallback?.firstPaint).toEqual(FALLBACK_SUB_THEME_FIRST_PAINT);
});
