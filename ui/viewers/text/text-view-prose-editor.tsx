/*
 * Renders an editor for running text, with wrapped lines and an indenting Tab but no gutters. What
 * depends on the document or the locale is gathered in a memoized list, which useTextView puts in
 * place again when it changes. History, search and the link to the document's model come from that
 * hook.
 */
import { defaultKeymap, indentWithTab } from '@codemirror/commands';
import type { Extension } from '@codemirror/state';
import { dropCursor, EditorView, keymap, placeholder } from '@codemirror/view';
import { useMemo, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import './prose-editor.css';
import { drawnSelection } from './drawn-selection.ts';
import { ownLineDirections } from './line-directions.ts';
import { isTechnicalTextName } from './technical-text-name.ts';
import { useTextLabel } from './use-text-label.ts';
import { useTextView, type TextViewProps } from './use-text-view.ts';

const proseDirections = ownLineDirections((line) => line);

const textEditing: Extension = [
  drawnSelection,
  dropCursor(),
  EditorView.lineWrapping,
  keymap.of([indentWithTab, ...defaultKeymap]),
];

/** Edits a text that people write for people: wrapped lines, and nothing beside them. */
export function TextViewProseEditor(props: TextViewProps): ReactNode {
  const { nodeName = '', readOnly = true } = props;
  const { t, locale } = useLocalization();
  // A technical name takes away the directions of the single lines and marks the element. Wrapping
  // stays.
  const isTechnical = isTechnicalTextName(nodeName);
  const label = useTextLabel(props);
  const invitation = t('editor.text.placeholder');
  const settings = useMemo(
    () => [
      EditorView.contentAttributes.of({ 'aria-label': label, lang: locale }),
      isTechnical ? [] : proseDirections,
      readOnly ? [] : placeholder(invitation),
    ],
    [label, locale, isTechnical, readOnly, invitation],
  );
  // The hook useTextView is called within this markup, so no early return may come before it.
  return (
    <div
      className="prose-text-view-editor"
      data-mv-typography-role="content"
      data-technical={isTechnical}
      data-document-surface-ready
    >
      <div ref={useTextView(props, textEditing, settings)} className="prose-text-view-editor__host" />
    </div>
  );
}
