/*
 * Leaves nothing where it is rendered: its style elements go through a portal into the document
 * head. It takes the variant for the colour mode, makes one element of each sheet that is not
 * empty, and puts the rule for the user's document settings last, in a cascade layer of its own.
 */
import type { ReactNode } from 'react';
import { createPortal } from 'react-dom';
import type { ColorMode } from '#shared/appearance/sub-theme-first-paint.ts';
import {
  buildMarkdownPresentationRule,
  type MarkdownPresentationPreference,
} from './markdown-presentation.ts';
import { getSubThemeVariant, type SubTheme } from './sub-theme.ts';

interface SubThemeStyleHostProps {
  readonly subTheme: SubTheme;
  readonly colorMode: ColorMode;
  readonly markdownPresentation: MarkdownPresentationPreference;
}

/** Puts the style sheets of the sub-theme into the page, and the user's choices for documents above them. */
export function SubThemeStyleHost({
  subTheme,
  colorMode,
  markdownPresentation,
}: SubThemeStyleHostProps): ReactNode {
  const variant = getSubThemeVariant(subTheme, colorMode);
  // Without a variant, the rule for documents is left out as well.
  if (typeof document === 'undefined' || variant === null) return null;
  const styles = Object.entries(variant.compiledCss).filter(([, css]) => css !== '');
  const markdownRule = buildMarkdownPresentationRule(markdownPresentation);
  return createPortal(
    <>
      {styles.map(([target, css]) => {
        // With the id and the mode in the key, a change of either replaces the elements instead of
        // rewriting them.
        const key = `${subTheme.id}:${colorMode}:${target}`;
        return (
          <style
            key={key}
            data-mv-sub-theme-style={key}
            data-mv-sub-theme-id={subTheme.id}
            data-mv-sub-theme-mode={colorMode}
            data-mv-sub-theme-target={target}
            data-mv-theme-layer="sub-theme"
          >
            {inLayer('sub-theme', css)}
          </style>
        );
      })}
      {markdownRule !== '' && (
        <style
          key="markdown-presentation"
          data-mv-sub-theme-style="markdown-presentation"
          data-mv-sub-theme-target="markdown"
          data-mv-theme-layer="appearance-overrides"
        >
          {inLayer('appearance-overrides', markdownRule)}
        </style>
      )}
    </>,
    document.head,
  );
}

/**
 * The braces in the CSS must balance, or the layer would end too early.
 */
function inLayer(layer: string, css: string): string {
  return `@layer ${layer} {\n${css}\n}`;
}
