import { HighlightStyle } from '@codemirror/language';
import { tags } from '@lezer/highlight';

/** For what stays source. Formats have their looks from their drawing. */
export const marroMarkdownHighlightStyle = HighlightStyle.define([
  { tag: tags.heading, class: 'cm-md-syntax-heading' },
  { tag: [tags.link, tags.url], class: 'cm-md-syntax-address' },
  { tag: [tags.meta, tags.processingInstruction, tags.contentSeparator], class: 'cm-md-syntax-markup' },
]);
