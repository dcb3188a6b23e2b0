import { defaultKeymap, indentWithTab } from '@codemirror/commands';
import { RangeSetBuilder, type Extension } from '@codemirror/state';
import {
  Decoration,
  drawSelection,
  dropCursor,
  EditorView,
  keymap,
  placeholder,
  ViewPlugin,
  type DecorationSet,
} from '@codemirror/view';
import { useMemo, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import './prose-editor.css';
import { findTextDirection } from './text-direction.ts';
import { isTechnicalTextName } from './technical-text-name.ts';
import { useTextLabel } from './use-text-label.ts';
import { useTextView, type TextViewProps } from './use-text-view.ts';

const textEditing: Extension = [
  drawSelection(),
  dropCursor(),
  EditorView.lineWrapping,
  keymap.of([indentWithTab, ...defaultKeymap]),
];

/** Edits a text that people write for people: wrapped lines, and nothing beside them. */
export function TextViewProseEditor(props: TextViewProps): ReactNode {
  const { nodeName = '', readOnly = true } = props;
  const { t, locale } = useLocalization();
  const isTechnical = isTechnicalTextName(nodeName);
  const label = useTextLabel(props);
  const invitation = t('editor.text.placeholder');
  const settings = useMemo(
    () => [
      EditorView.contentAttributes.of({ 'aria-label': label, lang: locale }),
      isTechnical ? [] : ownLineDirections,
      readOnly ? [] : placeholder(invitation),
    ],
    [label, locale, isTechnical, readOnly, invitation],
  );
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

const lineDirections = {
  ltr: Decoration.line({ attributes: { dir: 'ltr' } }),
  rtl: Decoration.line({ attributes: { dir: 'rtl' } }),
};

/** Each line runs as its first letters do. */
const ownLineDirections: Extension = [
  EditorView.perLineTextDirection.of(true),
  ViewPlugin.define(
    (view) => ({
      lines: markLines(view),
      update({ docChanged, viewportChanged }) {
        if (docChanged || viewportChanged) this.lines = markLines(view);
      },
    }),
    { decorations: ({ lines }) => lines },
  ),
];

function markLines({ state, viewport }: EditorView): DecorationSet {
  const builder = new RangeSetBuilder<Decoration>();
  for (let position = viewport.from; position <= viewport.to;) {
    const { from, to, text } = state.doc.lineAt(position);
    builder.add(from, from, lineDirections[findTextDirection(text)]);
    position = to + 1;
  }
  return builder.finish();
}
