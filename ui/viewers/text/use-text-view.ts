import { historyKeymap, redo } from '@codemirror/commands';
import { Compartment, EditorState, Prec, type Extension, type Transaction } from '@codemirror/state';
import { EditorView, keymap } from '@codemirror/view';
import { useEffectEvent, useLayoutEffect, useReducer, useRef, useState, type RefObject } from 'react';
import { useEditorAppearanceRevision } from '../../appearance/editor-appearance.tsx';
import { subscribeTypographyChanges } from '../../appearance/typography-changes.ts';
import { isDataResourceUri } from '../../core/data-resource-path.ts';
import {
  getRendererPerformanceTracker,
  measureOperation,
} from '../../core/performance/renderer-performance.ts';
import { useDocumentModelOwner, useOpenDocument } from '../../documents/open-document-context.tsx';
import type { EditorSourceRevision, EditorSourceSnapshotPort } from '../../documents/models/editor-source.ts';
import {
  externalDocumentUpdate,
  getTextViewDocumentRevision,
  TextViewDocumentModel,
  type TextLayout,
} from '../../documents/models/text-view-document-model.ts';
import { finishInput } from '../../documents/models/unfinished-input.ts';
import { useRegisterEditorFindAdapter } from '../find/editor-find-context.tsx';
import { draggedSelection } from './dragged-selection.ts';
import { emojiDeletion } from './emoji-deletion.ts';
import { keptWords } from './kept-words.ts';
import { menuPlace } from './menu-place.ts';
import { TextViewFindAdapter } from './text-view-find-adapter.ts';
import { noteFocusOfView, passFocusOn } from './passed-focus.ts';
import { pressedSpaceSelection } from './pressed-space.ts';
import { specialCharacters } from './special-characters.ts';
import './text-view.css';
import { recallTextPlace, rememberTextPlace } from './text-places.ts';
import { textViewViewportLayout } from './viewport-layout.ts';

export interface TextViewProps {
  /** The text as the host has it. A document that is open elsewhere already shows its own. */
  readonly content: string;
  readonly nodeName?: string;
  readonly readOnly?: boolean;
  /** Belongs to another editor of the same document, which also disposes it. `content` then counts for nothing. */
  readonly model?: TextViewDocumentModel | undefined;
  /** For a text whose editor shows it in another way than its file holds it. Read once. */
  readonly layout?: TextLayout | undefined;
  /** Gets the whole new text. Only for hosts that need it after every key. */
  readonly onChange?: ((content: string) => void) | undefined;
  readonly onSourceRevisionChange?: (revision: EditorSourceRevision) => void;
  readonly onSnapshotPortChange?: (port: EditorSourceSnapshotPort | null) => void;
}

/** One for all editors of text, so that a file keeps its history when a new name gives it another editor. */
export const TEXT_MODEL_KIND = 'text-view-code';

/** A file that is dropped would put all its text into this one. */
function refuseFiles({ dataTransfer }: DragEvent): boolean {
  if (!dataTransfer?.types.includes('Files')) return false;
  dataTransfer.dropEffect = 'none';
  return true;
}

/** Caps Lock makes the letter small again, and the editor would take it for undo. */
function redoWithCapsLock(event: KeyboardEvent, view: EditorView): boolean {
  const { key, shiftKey, altKey, ctrlKey, metaKey } = event;
  if (key !== 'z' || !shiftKey || altKey || !(ctrlKey || metaKey)) return false;
  redo(view);
  return true;
}

const doNothing = (): boolean => true;

const textViewing: Extension = [
  EditorView.domEventHandlers({ dragover: refuseFiles, drop: refuseFiles }),
  // A file with a zero is no text, and could not be opened again. The other stands for hidden marks, where the middle
  // button pastes them.
  EditorView.clipboardInputFilter.of((text) => text.replace(/[\0\ufffc]/g, '')),
  keptWords,
  EditorView.editorAttributes.of({ 'data-mv-selection-renderer': 'drawn' }),
  EditorView.contentAttributes.of({ tabindex: '0' }), // the keyboard scrolls also what it can't edit
  EditorView.scrollMargins.of(() => ({ bottom: 48 })), // nobody writes on the lower edge
  specialCharacters,
  emojiDeletion,
  draggedSelection,
  pressedSpaceSelection,
  menuPlace,
  // In other programs these keys indent and underline. Here Tab would lead out of the text from then on, and what was
  // typed last would go.
  Prec.high(keymap.of([{ key: 'Ctrl-m', run: doNothing }])),
  keymap.of([{ key: 'Mod-u', run: doNothing, preventDefault: true }, ...historyKeymap]),
  Prec.high(EditorView.domEventHandlers({ keydown: redoWithCapsLock })),
  textViewViewportLayout,
];

const READ_ONLY: Extension = [EditorState.readOnly.of(true), EditorView.editable.of(false)];
const EDITABLE: Extension = [];

/**
 * Shows the document's text in the element that gets the reference. Typing never copies the whole text: the document
 * asks for it when it saves.
 *
 * @param editing Read once.
 * @param settings Taken over whenever it is another one.
 */
export function useTextView(
  props: TextViewProps,
  editing: Extension,
  settings: Extension,
): RefObject<HTMLDivElement | null> {
  const { content, readOnly = true, model: givenModel } = props;
  const owner = useDocumentModelOwner();
  const document = useOpenDocument();
  /** A plain path may stand for several files. */
  const placed = isDataResourceUri(document?.path) ? document : null;
  const host = useRef<HTMLDivElement>(null);
  const view = useRef<EditorView | null>(null);
  const [slots] = useState(() => ({ access: new Compartment(), settings: new Compartment() }));
  const [find] = useState(() => new TextViewFindAdapter());
  const lastContent = useRef(content);
  const model = useRef<TextViewDocumentModel | null>(null);
  const appearance = useEditorAppearanceRevision();
  const [turn, comeBack] = useReducer((count: number) => count + 1, 0);
  useRegisterEditorFindAdapter(find);

  const report = useEffectEvent((origin: EditorSourceRevision['origin'], shown: EditorView) =>
    props.onSourceRevisionChange?.({ revision: getTextViewDocumentRevision(shown.state.doc), origin }),
  );
  const publish = useEffectEvent((port: EditorSourceSnapshotPort | null) =>
    props.onSnapshotPortChange?.(port),
  );
  const reportEdit = useEffectEvent((shown: EditorView) => {
    report('local-edit', shown);
    if (model.current) props.onChange?.(model.current.readSnapshot().content);
  });
  const createModel = useEffectEvent(() => new TextViewDocumentModel(content, props.layout));
  const configure = useEffectEvent(() => [
    find.extension, // its marks lie around all others
    editing,
    textViewing,
    placed ? rememberTextPlace(placed) : [],
    slots.settings.of(settings),
    slots.access.of(readOnly ? READ_ONLY : EDITABLE),
    EditorView.updateListener.of(({ docChanged, transactions, view: changed }) => {
      const isExternal = transactions.some((each) => each.annotation(externalDocumentUpdate));
      if (docChanged && !isExternal) reportEdit(changed);
    }),
  ]);

  const tellReady = useEffectEvent(() => {
    if (document) getRendererPerformanceTracker().markActiveDocument(document.path, 'editor_base_ready');
  });
  const recallPlace = useEffectEvent((length: number) => placed && recallTextPlace(placed.path, length));

  useLayoutEffect(() => {
    const shownModel = givenModel ?? owner?.getOrCreate(TEXT_MODEL_KIND, createModel) ?? createModel();
    owner?.activate(shownModel);
    const tracker = getRendererPerformanceTracker();
    const scroll = shownModel.getScrollSnapshot();
    const shown = measureOperation('editor_base_create', () => {
      const created = new EditorView({
        state: shownModel.createViewState(configure()),
        ...(scroll && { scrollTo: scroll }),
        dispatchTransactions(transactions, target) {
          const start = performance.now();
          shownModel.acceptTransactions(transactions, target);
          if (transactions.some(isLocalEdit)) tracker.recordInputTransaction(performance.now() - start);
        },
      });
      host.current!.append(created.dom); // only now, since its creation asks for the page's layout
      shownModel.attachView(created, comeBack);
      return created;
    });
    passFocusOn(shownModel, shown);
    tellReady();
    const place = scroll ? null : recallPlace(shown.state.doc.length);
    if (place) shown.dispatch(place);
    shown.scrollDOM.dataset['mvScrollbar'] = 'content';
    find.attach(shown);
    const endTypography = subscribeTypographyChanges(globalThis.document, () =>
      shown.plugin(textViewViewportLayout)?.layout.invalidate('typography'),
    );
    publish({
      retainedSource: shownModel,
      readSnapshot: shownModel.readSnapshot,
      replaceContent: shownModel.replaceContent,
      prepareDetach: shownModel.prepareDetach,
      setInputEnabled: shownModel.setInputEnabled,
    });
    report('model-initialization', shown);
    model.current = shownModel;
    view.current = shown;
    return () => {
      noteFocusOfView(shownModel, shown);
      endTypography();
      publish(null);
      measureOperation('editor_destroy', () => {
        find.dispose();
        shownModel.detachView(shown, shown.plugin(textViewViewportLayout)?.layout.scrollSnapshot());
        shown.destroy();
      });
      if (!owner && !givenModel) shownModel.dispose();
    };
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- whoever comes back needs another view
  }, [owner, givenModel, find, turn]);

  useLayoutEffect(() => {
    host.current!.dataset['editorAppearanceRevision'] = appearance;
    view.current?.plugin(textViewViewportLayout)?.layout.invalidate('appearance');
  }, [appearance]);

  // Where no document session brings newer text, the host does.
  useLayoutEffect(() => {
    if (!view.current || owner || givenModel || content === lastContent.current) return;
    lastContent.current = content;
    if (model.current?.readSnapshot().content === content) return;
    model.current?.replaceContent(content);
    report('model-initialization', view.current);
  }, [owner, givenModel, content]);

  useLayoutEffect(() => {
    if (view.current) configureSlot(view.current, slots.settings, settings);
  }, [slots, settings]);
  useLayoutEffect(() => {
    if (view.current) configureSlot(view.current, slots.access, readOnly ? READ_ONLY : EDITABLE);
  }, [slots, readOnly]);
  return host;
}

const isLocalEdit = (transaction: Transaction): boolean =>
  transaction.docChanged && !transaction.annotation(externalDocumentUpdate);

function configureSlot(view: EditorView, slot: Compartment, extension: Extension): void {
  if (slot.get(view.state) === extension) return;
  finishInput(view); // another view of the text may have no such fields
  view.dispatch({ effects: slot.reconfigure(extension) });
}
