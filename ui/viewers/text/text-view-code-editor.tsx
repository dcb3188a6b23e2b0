/*
 * Renders a code editor from two groups of extensions: a constant one, and a memoized list that
 * follows the language, the label, the locale and the access. useTextView takes the first when it
 * creates a view and puts the second in place again whenever the list is another one. The language
 * is loaded asynchronously: until then the text shows without it, and the finished load causes a
 * render whose new list brings it in.
 */
import { closeBrackets, closeBracketsKeymap } from '@codemirror/autocomplete';
import { defaultKeymap, indentWithTab } from '@codemirror/commands';
import {
  bracketMatching,
  foldGutter,
  foldKeymap,
  indentOnInput,
  syntaxHighlighting,
} from '@codemirror/language';
import { highlightSelectionMatches } from '@codemirror/search';
import { EditorState, type Extension } from '@codemirror/state';
import {
  crosshairCursor,
  dropCursor,
  EditorView,
  highlightActiveLine,
  highlightActiveLineGutter,
  highlightTrailingWhitespace,
  keymap,
  lineNumbers,
  placeholder,
  rectangularSelection,
  type BlockInfo,
} from '@codemirror/view';
import { useEffect, useMemo, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import './code-editor.css';
import { marroCodeHighlightStyle } from './code-highlight-style.ts';
import { codeIndentGuides } from './code-indent-guides.ts';
import {
  getLoadedCodeLanguage,
  loadCodeLanguageExtension,
  resolveCodeLanguageKey,
  type CodeLanguageKey,
} from './code-language-support.ts';
import { drawnSelection } from './drawn-selection.ts';
import { fadedEdges } from './faded-edges.ts';
import { indentLikeText } from './indent-unit.ts';
import { ownLineDirections } from './line-directions.ts';
import { useTextLabel } from './use-text-label.ts';
import { useTextView, type TextViewProps } from './use-text-view.ts';

export interface TextViewCodeEditorProps extends TextViewProps {
  /** Holds before what the name tells. */
  readonly language?: string | null;
  /** A text for people: its lines are wrapped, and each runs as its language does. */
  readonly isProse?: boolean;
}

/** A press beside a line means its beginning, except on the sign that folds it. */
const besideLines = {
  // In a gutter, true makes CodeMirror prevent the browser's default for the press, so caret and
  // focus have to be set by hand.
  mousedown(view: EditorView, { from }: BlockInfo, event: Event): boolean {
    if ((event as MouseEvent).button !== 0) return false;
    // The folding itself follows on the click, not on this press.
    if ((event.target as Element).closest('.cm-foldGutter span')) return true; // whoever writes stays there
    // A wrapped line is one block: a press beside its second row also leads to the beginning of
    // the whole line.
    view.dispatch({ selection: { anchor: from } });
    view.focus();
    return true;
  },
};

/** Everything that does not depend on the document. */
const codeEditing: Extension = [
  lineNumbers({ domEventHandlers: besideLines }),
  foldGutter({ openText: '⌄', closedText: '›', domEventHandlers: besideLines }),
  highlightActiveLineGutter(),
  drawnSelection,
  dropCursor(),
  EditorState.allowMultipleSelections.of(true),
  indentOnInput(),
  bracketMatching(),
  closeBrackets(),
  rectangularSelection(),
  crosshairCursor(),
  highlightActiveLine(),
  highlightSelectionMatches({ minSelectionLength: 2 }),
  highlightTrailingWhitespace(),
  codeIndentGuides,
  fadedEdges,
  syntaxHighlighting(marroCodeHighlightStyle),
  keymap.of([indentWithTab, ...closeBracketsKeymap, ...defaultKeymap, ...foldKeymap]),
];

/**
 * Made once, because an extension created anew for each list would be a different one to
 * CodeMirror even where nothing has changed.
 */
const proseLines: Extension = [EditorView.lineWrapping, ownLineDirections((line) => line)];

export function TextViewCodeEditor(props: TextViewCodeEditorProps): ReactNode {
  // useTextView and useTextLabel get the same props and fill in readOnly themselves. The defaults
  // must agree, or the placeholder would contradict the label and the real access.
  const { nodeName = '', language = null, isProse = false, readOnly = true } = props;
  const { t, locale } = useLocalization();
  const languageKey = resolveCodeLanguageKey(language, nodeName);
  const codeLanguage = useCodeLanguage(languageKey);
  const label = useTextLabel(props);
  const invitation = t('editor.text.placeholder');
  const exit = t('editor.text.exit');
  // Kept between renders, since a new value each time would also renew the settings and
  // reconfigure the view.
  const indentation = useMemo(() => indentLikeText(nodeName), [nodeName]);
  // Whatever goes into the list must stand among the dependencies, or the view keeps the old
  // value. A language that is still missing counts as an empty list, and for code the spread of
  // false adds no lang.
  const settings = useMemo(
    () => [
      codeLanguage ?? [],
      indentation,
      EditorView.contentAttributes.of({
        'aria-label': label,
        'aria-description': exit,
        ...(isProse && { lang: locale }),
      }),
      isProse ? proseLines : [],
      isProse && !readOnly ? placeholder(invitation) : [],
    ],
    [codeLanguage, indentation, label, exit, locale, isProse, readOnly, invitation],
  );
  const host = useTextView(props, codeEditing, settings);
  return (
    <div
      className="code-text-view-editor"
      data-language={languageKey}
      data-mv-typography-role="code"
      data-document-surface-ready={codeLanguage !== undefined}
    >
      <div ref={host} className="code-text-view-editor__host" />
    </div>
  );
}

/** Nothing until the language has been loaded; after the first document it is there at once. */
function useCodeLanguage(key: CodeLanguageKey): Extension | undefined {
  // The stored key is never read. Setting it only causes a render, in which the loaded language is
  // asked for again.
  const [, noteLoaded] = useState<CodeLanguageKey | null>(null);
  const loaded = getLoadedCodeLanguage(key);
  const isMissing = loaded === undefined;
  useEffect(() => {
    if (!isMissing) return;
    // Set by the cleanup when the key changes or the editor goes. The load runs on, but no longer
    // causes a render here.
    let superseded = false;
    // A failure is only reported: the text stays usable without its language, and the same key is
    // not tried again while this component stays mounted.
    loadCodeLanguageExtension(key).then(
      () => {
        if (!superseded) noteLoaded(key);
      },
      (error: unknown) => console.warn(`Unable to load ${key} code language support:`, error),
    );
    return () => void (superseded = true);
  }, [key, isMissing]);
  return loaded;
}
