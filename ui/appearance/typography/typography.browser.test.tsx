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

const withContentFont = (fontId: string) =>
  ({ ...DEFAULT_TYPOGRAPHY_PREFERENCES, contentFont: { mode: 'explicit', fontId } }) as const;

test.each([
  ['small', '30px 14px'],
  ['medium', '32px 15px'],
  ['large', '34px 16px'],
] as const)('the scale %s sets the sizes of controls and documents', (scale, expected) => {
  const { attributes, style } = buildTypographyRootProps(
    resolveTypography(withTypographyScale(DEFAULT_TYPOGRAPHY_PREFERENCES, scale)),
  );
  render(<main {...attributes} style={style} data-mv-appearance-root="true" />);
  const shown = getComputedStyle(document.querySelector('main')!);
  const read = (name: string) => shown.getPropertyValue(name);
  expect(`${read('--mv-control-size')} ${read('--mv-md-content-size')}`).toBe(expected);
  expect(read('--mv-editor-content-font')).toMatch(/^'Geist Sans', system-ui/);
});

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
  applyTypographyToElement(element, resolveTypography(DEFAULT_TYPOGRAPHY_PREFERENCES));
  expect(element.dataset).toMatchObject({ fontEditorContentMode: 'follow-theme', fontUi: 'geist-sans' });
  expect(element.dataset['fontEditorContent']).toBeUndefined();
  expect(element.style.getPropertyValue('--mv-font-editor-content-user')).toBe('');
});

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
  const draw = render(<Page font="gone" />);
  await vi.waitFor(() => expect(heard).toEqual(['1 applied', '1 ready']));
  draw(<Page font="open-sans" />);
  draw(<Page font="pt-serif" />);
  await vi.waitFor(() => expect(heard.at(-1)).toBe('3 ready'));
  expect(heard.slice(2)).toEqual(['3 applied', '3 ready']);
  expect(document.fonts.check("16px 'MarroVek PT Serif'")).toBe(true);
  unsubscribe();
});
