/*
 * Follows typography from the preferences to what the browser computes, with the real style sheet
 * loaded. The tests cover the sizes of each scale, the choice of the document font, the removal of
 * old values from an element, the check of font families, and the order of change events while
 * fonts load.
 */
import type { ReactNode } from 'react';
import { expect, test, vi } from 'vitest';
import { render } from '../../fixtures/render.tsx';
import '../../kit/styles/index.css';
import { applyTypographyToElement } from '../appearance-root.ts';
import { subscribeTypographyChanges } from '../typography-changes.ts';
import { buildTypographyRootProps, resolveTypography } from './resolve-typography.ts';
import { isTypographyFontDescriptor, TYPOGRAPHY_FONTS } from './typography-fonts.ts';
import { DEFAULT_TYPOGRAPHY_PREFERENCES, withTypographyScale } from './typography-preferences.ts';
import { useResolvedTypography } from './use-resolved-typography.ts';

/**
 * Builds the record directly, without the parser, so that a test can ask for any id.
 */
const withContentFont = (fontId: string) =>
  ({ ...DEFAULT_TYPOGRAPHY_PREFERENCES, contentFont: { mode: 'explicit', fontId } }) as const;

const THEME = 'main.themed { --mv-theme-text-size-interface: 18px; --mv-theme-text-size-content: 20px }';

// In the third row the theme replaces 14px and 15px with 18px and 20px, and the line height goes
// from 24px to 32px along with the content size. In the last row the inline sizes of the large
// scale win over the theme's layer.
test.each([
  ['small', '', '30px 13px 14px 23px'],
  ['medium', '', '32px 14px 15px 24px'],
  ['medium', 'themed', '32px 18px 20px 32px'],
  ['large', 'themed', '34px 16px 16px 26px'], // the user comes first
] as const)('the scale %s sets the sizes of controls and documents, %s', (scale, className, expected) => {
  const { attributes, style } = buildTypographyRootProps(
    resolveTypography(withTypographyScale(DEFAULT_TYPOGRAPHY_PREFERENCES, scale)),
  );
  // Each name becomes the font size of a paragraph, because the computed font size is in pixels
  // whatever the property refers to.
  const sizes = [
    '--mv-control-size',
    '--mv-type-ui-body',
    '--mv-md-content-size',
    '--mv-type-editor-line-height',
  ];
  render(
    <main {...attributes} className={className} style={style} data-mv-appearance-root="true">
      <style>{`@layer sub-theme { ${THEME} }`}</style>
      {sizes.map((size) => (
        <p key={size} style={{ fontSize: `var(${size})` }} />
      ))}
    </main>,
  );
  const shown = [...document.querySelectorAll('main > p')].map((line) => getComputedStyle(line).fontSize);
  expect(shown.join(' ')).toBe(expected);
  const font = getComputedStyle(document.querySelector('main')!).getPropertyValue('--mv-editor-content-font');
  expect(font).toMatch(/^'Geist Sans', system-ui/);
});

// 'geist-mono' is a known font without the content role, while 'gone' is not known at all; both
// end at the default.
test.each([
  ['pt-serif', 'pt-serif user'],
  ['geist-mono', 'geist-sans fallback'],
  ['gone', 'geist-sans fallback'],
])('documents in %s are set in %s', (fontId, expected) => {
  const typography = resolveTypography(withContentFont(fontId));
  const { effectiveFontId, source } = typography.editorContentDecision;
  expect(`${effectiveFontId} ${source}`).toBe(expected);
  expect(typography.editorContentOverride?.id).toBe(effectiveFontId);
});

test('an element takes the new fonts and loses what was left of the old ones', () => {
  const element = document.createElement('div');
  applyTypographyToElement(element, resolveTypography(withContentFont('pt-serif')));
  expect(element.dataset['fontEditorContent']).toBe('pt-serif');
  expect(element.style.getPropertyValue('--mv-font-editor-content-user')).toContain('PT Serif');
  // The same element is used again, so the undefined values of the second call have to clear what
  // the first has set.
  applyTypographyToElement(element, resolveTypography(DEFAULT_TYPOGRAPHY_PREFERENCES));
  expect(element.dataset).toMatchObject({ fontEditorContentMode: 'follow-theme', fontUi: 'geist-sans' });
  expect(element.dataset['fontEditorContent']).toBeUndefined();
  expect(element.style.getPropertyValue('--mv-font-editor-content-user')).toBe('');
});

// 'VAR (--x)' shows that neither capitals nor a space before the bracket get past the check, and
// 1025 characters are one more than allowed.
test.each(['a; color: red', 'url(a.woff2)', 'VAR (--x)', '', 'a'.repeat(1025)])('%s is no font', (family) => {
  expect(isTypographyFontDescriptor({ ...TYPOGRAPHY_FONTS[0], family })).toBe(false);
});

test('whoever measures text hears of a change twice, and never of an older one last', async () => {
  const heard: string[] = [];
  const unsubscribe = subscribeTypographyChanges(document, ({ generation, phase }) => {
    heard.push(`${generation} ${phase}`);
  });
  function Page({ font }: { readonly font: string }): ReactNode {
    return useResolvedTypography(withContentFont(font), 'en').content.id;
  }
  // An unknown font falls back to the default, and the first render still announces both phases.
  const draw = render(<Page font="gone" />);
  await vi.waitFor(() => expect(heard).toEqual(['1 applied', '1 ready']));
  draw(<Page font="open-sans" />);
  // Follows the render before it without a wait, so that change is overtaken: neither of its
  // phases is heard, and the next number heard is 3.
  draw(<Page font="pt-serif" />);
  await vi.waitFor(() => expect(heard.at(-1)).toBe('3 ready'));
  // Skips the two entries of the first render.
  expect(heard.slice(2)).toEqual(['3 applied', '3 ready']);
  expect(document.fonts.check("16px 'MarroVek PT Serif'")).toBe(true);
  // The document outlives this test, and the listener would stay on it.
  unsubscribe();
});
