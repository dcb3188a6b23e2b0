import { Facet } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import type { LocalizationContextValue } from '#localization/localization-provider.tsx';

/** What decorations and widgets need of the interface's language; they stand outside React. */
export type MarkdownLocalization = Pick<
  LocalizationContextValue,
  'direction' | 'formatNumber' | 'locale' | 't'
>;

/** Without a provider, messages show their ids. */
const PLAIN: MarkdownLocalization = Object.freeze({
  direction: 'ltr',
  locale: 'en',
  formatNumber: (value: number | bigint) => String(value),
  t: (id: string) => id,
});

export const markdownLocalizationFacet = Facet.define<MarkdownLocalization, MarkdownLocalization>({
  combine: (values) => values.at(-1) ?? PLAIN,
});

export function getMarkdownLocalization(view: EditorView): MarkdownLocalization {
  return view.state.facet(markdownLocalizationFacet);
}
