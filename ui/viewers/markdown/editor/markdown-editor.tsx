/*
 * Builds a CodeMirror editor for markdown and renders it as a React component. The extensions come
 * in two parts: a fixed set made once for the module, and settings memoized from the props, which
 * go together to the text view hook. The settings carry the host's links and paths, the label, the
 * marks of agent edits and the dialect, and in live preview also the drawing of the text.
 * Extensions reach back into React through two state setters, one for an overlay and one for a
 * failed preview. Dialect extensions are built when the module loads, so they are the same values
 * for every editor.
 */
import { defaultKeymap, indentWithTab } from '@codemirror/commands';
import { bracketMatching } from '@codemirror/language';
import type { Extension } from '@codemirror/state';
import { dropCursor, EditorView, keymap, placeholder } from '@codemirror/view';
import { useLayoutEffect, useMemo, useState, type ReactNode } from 'react';
import type { AiEditFile } from '#shared/edit-review/ai-edit-records.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { getRendererPerformanceTracker } from '../../../core/performance/renderer-performance.ts';
import {
  EMPTY_MARKDOWN_WORKSPACE_ENVIRONMENT,
  type MarkdownDialectId,
  type MarkdownWorkspaceEnvironment,
} from '../../markdown-workspace.ts';
import { drawnSelection } from '../../text/drawn-selection.ts';
import { ownLineDirections } from '../../text/line-directions.ts';
import { useTextLabel } from '../../text/use-text-label.ts';
import { useTextView, type TextViewProps } from '../../text/use-text-view.ts';
import { markdownBlockDrag } from '../block-tools/block-drag.ts';
import { markdownHeadingOutline } from '../block-tools/heading-outline.ts';
import { markdownBlockEdges } from '../blocks/block-edges.ts';
import { markdownUnwrittenFields } from '../blocks/block-field.ts';
import { markdownHistoryPlace } from '../blocks/history-place.ts';
import { markdownKeptFocus } from '../blocks/kept-focus.ts';
import { markdownSelectedBlocks } from '../blocks/selected-blocks.ts';
import { markdownWholeBlocks } from '../blocks/whole-blocks.ts';
import { markdownDialectFacet, resolveMarkdownDialect } from '../contract/dialect.ts';
import {
  markdownAssetUrlResolverFacet,
  markdownDocumentPathFacet,
  markdownLinkCommandsFacet,
  markdownLinkGraphFacet,
} from '../contract/host-context.ts';
import type { MarkdownFeatureComposition } from '../contract/feature.ts';
import { markdownLocalizationFacet } from '../contract/localization.ts';
import { markdownOverlayFacet } from '../contract/overlay-host.ts';
import { markdownCopiedText } from '../editing/copied-text.ts';
import { markdownCutFormats } from '../editing/cut-formats.ts';
import { markdownEmptiedFormats } from '../editing/emptied-formats.ts';
import { markdownEmbeds } from '../embeds/asset-broker.ts';
import { markdownFormatHotkeys } from '../editing/format-hotkeys.ts';
import { markdownEditingKeymap } from '../editing/keymap.ts';
import { markdownJoinedFormats } from '../editing/joined-formats.ts';
import { markdownJoinedLines } from '../editing/joined-lines.ts';
import { markdownPastedAddress } from '../editing/pasted-address.ts';
import { markdownPastedBack } from '../editing/pasted-back.ts';
import { markdownPastedLines } from '../editing/pasted-lines.ts';
import { markdownRichPaste } from '../editing/rich-paste.ts';
import { repeatedPressSelection } from '../live-preview/repeated-press.ts';
import { trailingSpaceSelection } from '../live-preview/trailing-space.ts';
import { markdownVisibleCarets } from '../live-preview/visible-carets.ts';
import { markdownLinkOpening } from '../links/open-links.ts';
import { markdownPointerSelectionExtension } from '../live-preview/pointer-selection.ts';
import { markdownProjectionExtension } from '../live-preview/projection.ts';
import { markdownFocusExtension } from '../live-preview/reveal-state.ts';
import { getMarkdownFeatureComposition } from '../plans/feature-composition.ts';
import { markdownAiEditExtension } from './agent-marks.ts';
import { resolveMarkdownContentLanguage } from './content-language.ts';
import { markdownLanguageExtension } from './language.ts';
import { leaveWithTab } from './leave-with-tab.ts';
import './markdown-editor.css';
import { parseAhead } from './parse-ahead.ts';
import { followMarkdownPreview } from './preview-status.ts';
import { markdownSourceColours } from './source-colours.ts';

/**
 * The props go on whole to the text view and the label hook, so content and the other inherited
 * fields are read there as well as here.
 */
interface MarkdownEditorProps extends TextViewProps {
  /** Draws the text as it reads; otherwise it is seen as it was typed. */
  readonly livePreview: boolean;
  /**
   * Feeds four things: the choice of dialect, the key under which the content language is kept,
   * the path given to extensions, and the performance mark. A new path therefore rebuilds the
   * settings.
   */
  readonly documentPath?: string;
  /** Of the project; the name of the file decides without it. */
  readonly markdownDialect?: MarkdownDialectId | null | undefined;
  /** A handle beside each block moves it. */
  readonly blockDragEnabled?: boolean;
  /** A rail beside the text leads to its headings. */
  readonly headingOutlineEnabled?: boolean;
  readonly environment?: MarkdownWorkspaceEnvironment | null | undefined;
  /** What an agent has changed in the text, to be looked through. */
  readonly aiEditFile?: AiEditFile | null | undefined;
}

/** Where "/" is typed with Shift and 7, as in German, the key that makes a comment would take that of numbered lists. */
const otherKeys = defaultKeymap.filter(({ key }) => key !== 'Mod-/');

/**
 * Order matters in the key list: CodeMirror tries earlier bindings first, so the markdown keys get
 * a press before the default ones and let it through only when they decline it. This stays a
 * module constant so that its identity is the same on every render.
 */
const textEditing: Extension = [
  drawnSelection,
  dropCursor(),
  bracketMatching(),
  EditorView.lineWrapping,
  keymap.of([...markdownEditingKeymap, indentWithTab, ...otherKeys]),
];

/** Letters of the box of a done task and of tags say nothing about the text. */
const textDirections = ownLineDirections((line) =>
  line.slice(0, 500).replace(/^[\s>]*(?:[-*+]|\d+[.)])\s+\[x\]|<[^<>]*>/gi, ''),
);

interface Dialect {
  /** Keys need it also where the text is seen as it was typed. */
  readonly language: Extension;
  /**
   * Added on top of the language, never in its place: it holds no parser or dialect of its own.
   */
  readonly livePreview: Extension;
}

/**
 * Filled while the module loads, which works above the definition of createDialect because
 * function declarations are hoisted. The record type demands an entry for each dialect id, so a
 * new id fails to compile until it is added here.
 */
const DIALECTS: Readonly<Record<MarkdownDialectId, Dialect>> = {
  'marro-gfm': createDialect('marro-gfm'),
  'dervalin-mdx': createDialect('dervalin-mdx'),
};

/**
 * Both halves come from one feature composition, so what the parser is configured with and what
 * the live preview draws belong to the same dialect.
 */
function createDialect(dialect: MarkdownDialectId): Dialect {
  const features = getMarkdownFeatureComposition(dialect);
  const language = [
    markdownDialectFacet.of(dialect),
    markdownLanguageExtension(features),
    markdownPastedAddress,
  ];
  return { language, livePreview: createLivePreview(features) };
}

function createLivePreview(features: MarkdownFeatureComposition): Extension {
  // Among extensions of equal priority CodeMirror puts the earlier one first, so moving an entry
  // can change which handler sees a key, a paste or a transaction before the others. The features
  // of the dialect stand ahead of the shared projection.
  return [
    markdownPointerSelectionExtension,
    markdownFocusExtension,
    markdownEmbeds,
    features.livePreviewExtensions,
    markdownProjectionExtension,
    markdownSourceColours,
    markdownLinkOpening,
    markdownFormatHotkeys,
    markdownEmptiedFormats,
    markdownJoinedLines,
    markdownCutFormats,
    markdownCopiedText,
    markdownPastedBack,
    markdownPastedLines,
    markdownJoinedFormats,
    markdownRichPaste,
    markdownVisibleCarets,
    trailingSpaceSelection,
    repeatedPressSelection,
    markdownBlockEdges,
    markdownWholeBlocks,
    markdownUnwrittenFields,
    markdownHistoryPlace,
    markdownSelectedBlocks,
    markdownKeptFocus,
    textDirections,
    leaveWithTab,
    parseAhead,
  ];
}

/** Writes markdown: what is written looks as it will read, and its marks show only around the caret. */
export function MarkdownEditor(props: MarkdownEditorProps): ReactNode {
  // These defaults hold only inside this function. The text view and the label hook receive the
  // props as they came, so changing a default here does not change it there; that of readOnly
  // decides only about the placeholder.
  const { readOnly = true, livePreview, documentPath = '', markdownDialect } = props;
  const { blockDragEnabled = false, headingOutlineEnabled = false } = props;
  const environment = props.environment ?? EMPTY_MARKDOWN_WORKSPACE_ENVIRONMENT;
  // Taken apart so that the memo below depends on the three values and not on the object around
  // them: a host may pass a new environment with the same three and nothing is rebuilt.
  const { linkGraph, linkCommands, assetUrlResolver } = environment;
  // Extensions get the setter through a facet and hand over React nodes, which are rendered beside
  // the editor, outside the element CodeMirror manages.
  const [overlay, showOverlay] = useState<ReactNode>(null);
  const [hasPreviewFailed, setPreviewFailed] = useState(false);
  const localization = useLocalization();
  const { t, locale } = localization;
  const label = useTextLabel(props);
  const language = useContentLanguage(props.content, documentPath, locale);
  const { dialect } = resolveMarkdownDialect({ documentPath, explicitDialect: markdownDialect });

  // Each call of a facet's "of" makes a new provider, so these are kept until one of the four
  // values changes. Being memoized apart, they also stay the same when only a label or a switch
  // rebuilds the settings.
  const context = useMemo(
    () => [
      markdownLinkGraphFacet.of(linkGraph),
      markdownLinkCommandsFacet.of(linkCommands),
      markdownDocumentPathFacet.of(documentPath),
      markdownAssetUrlResolverFacet.of(assetUrlResolver),
    ],
    [linkGraph, linkCommands, documentPath, assetUrlResolver],
  );
  const { aiEditFile } = props;
  // Compared by identity: a changed set of edits must arrive as a new object, since one altered in
  // place would leave the old extension standing.
  const aiEdits = useMemo(() => markdownAiEditExtension(aiEditFile), [aiEditFile]);
  // An empty array is an extension that adds nothing, so each switch simply fills or empties its
  // place. With livePreview and blockDragEnabled true and headingOutlineEnabled false, the last
  // entry holds the drawing, the preview status and the block handles. With livePreview false all
  // of these go, whatever the other two say, while language, context and agent edits remain. Any
  // new value used here must join the dependencies; the two state setters are left out because
  // React keeps them the same.
  const settings = useMemo(
    () => [
      EditorView.contentAttributes.of({
        'aria-label': label,
        'aria-description': t('editor.text.exit'),
        lang: language,
      }),
      readOnly ? [] : placeholder(t('editor.text.placeholder')),
      markdownLocalizationFacet.of(localization),
      markdownOverlayFacet.of(showOverlay),
      context,
      aiEdits,
      DIALECTS[dialect].language,
      livePreview
        ? [
            DIALECTS[dialect].livePreview,
            followMarkdownPreview(setPreviewFailed),
            blockDragEnabled ? markdownBlockDrag : [],
            headingOutlineEnabled ? markdownHeadingOutline : [],
          ]
        : [],
    ],
    [
      label,
      language,
      readOnly,
      t,
      localization,
      context,
      aiEdits,
      livePreview,
      dialect,
      blockDragEnabled,
      headingOutlineEnabled,
    ],
  );
  const host = useTextView(props, textEditing, settings);
  // Runs after the commit and before the browser paints, and again only when the path changes, so
  // typing adds no marks. It stands after the text view hook because layout effects of one
  // component run in the order they are declared.
  useLayoutEffect(() => {
    if (documentPath === '') return;
    getRendererPerformanceTracker().markActiveDocument(documentPath, 'markdown_language_ready');
  }, [documentPath]);
  // The status element stays mounted even while it has nothing to say, because screen readers
  // announce changes inside a live region that is already there and may miss one inserted together
  // with its text.
  return (
    <>
      <div
        ref={host}
        className="markdown-codemirror-editor"
        data-mv-typography-role="content"
        data-live-preview={livePreview}
        data-document-surface-ready
      />
      <div role="status" className="markdown-preview-status">
        {hasPreviewFailed && <p>{t('editor.markdown.previewUnavailable')}</p>}
      </div>
      {overlay}
    </>
  );
}

/** Of a text that begins empty, once it has some; typing on never changes it. */
function useContentLanguage(content: string, documentPath: string, locale: string): string {
  // For "a.md" in "en" a blank text gives ["a.md","en",true], and the first visible character
  // turns the last part to false, so the language is resolved once more. Further typing leaves the
  // key alone; clearing the text changes it back and resolves again. Text of spaces or line breaks
  // alone counts as blank.
  const key = JSON.stringify([documentPath, locale, content.trim() === '']);
  const [known, setKnown] = useState({ key: '', language: locale });
  if (known.key === key) return known.language;
  const { language } = resolveMarkdownContentLanguage(content, locale);
  // Setting state while rendering is allowed here because it is the component's own and the key
  // guards it: React renders again at once, finds the stored key equal and returns above. Without
  // that check it would loop. An effect instead would let one commit through with the former
  // language.
  setKnown({ key, language });
  return language;
}
