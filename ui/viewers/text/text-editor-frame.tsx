import { Code, Eye, Pencil } from 'lucide-react';
import { useEffect, useLayoutEffect, useRef, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { useEditableDocumentSource, useOpenDocument } from '../../documents/open-document-context.tsx';
import {
  useEditorPaneMenuContributionPublisher,
  type EditorPaneMenuContribution,
} from '../pane-menu/editor-pane-menu-contribution.tsx';
import type { EditorSourceRevision, EditorSourceSnapshotPort } from '../../documents/models/editor-source.ts';
import { useStableEventCallback } from '../../kit/hooks/use-stable-event-callback.ts';
import { PlainTextEditor } from './plain-text-editor.tsx';
import { createTextDraft } from './text-draft.ts';
import './text-editor-frame.css';

export type EditorMode = 'live' | 'source';
type ViewItems = EditorPaneMenuContribution['viewItems'];

const NO_ITEMS: ViewItems = [];

export interface TextEditorControls {
  readonly canEdit: boolean;
  /** For a view without a model of its own: gets the whole new text. */
  readonly onChange: (text: string) => void;
  readonly onSourceRevisionChange: (revision: EditorSourceRevision) => void;
  /** A view gives its port when it comes, and null when it leaves. */
  readonly onSnapshotPortChange: (port: EditorSourceSnapshotPort | null) => void;
  /** What a view adds to the menu of the pane, beside the choice of the view; it takes them back when it leaves. */
  readonly onViewItemsChange: (items: ViewItems) => void;
}

type RenderView = (text: string, controls: TextEditorControls) => ReactNode;

export interface TextEditorFrameProps {
  readonly documentId: string;
  /** Names what `content` was read from. The frame goes by the text alone. */
  readonly documentVersion?: string | null | undefined;
  readonly content: string;
  readonly nodeName: string;
  readonly defaultMode: EditorMode;
  readonly canEdit: boolean;
  /** Leaves the live view alone, without a way to the other one. */
  readonly hideSourceView: boolean;
  readonly enableModeToggleShortcut?: boolean;
  readonly modeControlPlacement?: 'inline' | 'pane-menu';
  readonly liveModeLabel?: string;
  readonly sourceModeLabel?: string;
  readonly liveModeIcon?: 'edit' | 'preview';
  /** "viewer" when the live view scrolls by itself. */
  readonly liveScrollOwner?: 'frame' | 'viewer';
  /** The views have models that hold the text; otherwise the frame does, and they tell it of every change. */
  readonly sourceSnapshotMode?: boolean;
  readonly renderLive: RenderView;
  /** Without it the source is shown in a plain field. */
  readonly renderSource?: RenderView;
}

/** Shows a text document in one of two views, and connects the one that is shown with the open document. */
export function TextEditorFrame(props: TextEditorFrameProps): ReactNode {
  // Nothing of one document may reach another; but one that has moved stays as it is.
  const key = useOpenDocument()?.key ?? props.documentId;
  return <Frame key={key} {...props} />;
}

function Frame(props: TextEditorFrameProps): ReactNode {
  const { documentId, content, nodeName, canEdit, hideSourceView, sourceSnapshotMode = false } = props;
  const { liveScrollOwner = 'frame' } = props;
  const source = useEditableDocumentSource();
  const frame = useRef<HTMLElement>(null);
  const port = useRef<EditorSourceSnapshotPort | null>(null);
  const connectedTo = useRef(source);
  const detach = useRef<(() => void) | null>(null);
  const [chosenMode, setMode] = useState(props.defaultMode);
  const mode = hideSourceView ? 'live' : chosenMode;
  const [draft] = useState(() => createTextDraft(documentId, content));
  const [text, setText] = useState(content);
  const [lastContent, setLastContent] = useState(content);
  if (!source && content !== lastContent) {
    setLastContent(content);
    setText(content); // an open document brings its newer text itself
  }

  const disconnect = useStableEventCallback(() => {
    detach.current?.();
    detach.current = null;
  });
  const connect = useStableEventCallback((view: EditorSourceSnapshotPort) => {
    disconnect();
    connectedTo.current = source;
    if (!source) return;
    detach.current = source.attachSource({
      retainedSource: view.retainedSource,
      mergeContent: view.mergeContent,
      prepareDetach: view.prepareDetach,
      setInputEnabled: view.setInputEnabled,
      readSnapshot: view.readSnapshot,
      replaceContent(next, isWanted) {
        const snapshot = view.replaceContent(next, isWanted);
        setText(next); // for the next view
        return snapshot;
      },
    });
  });
  const onSnapshotPortChange = useStableEventCallback((next: EditorSourceSnapshotPort | null) => {
    if (!sourceSnapshotMode) return;
    port.current = next;
    if (next) connect(next);
    else disconnect();
  });
  const onSourceRevisionChange = useStableEventCallback((revision: EditorSourceRevision) =>
    source?.reportRevision(revision),
  );
  const onChange = useStableEventCallback((next: string) => {
    const { revision } = draft.replaceContent(next);
    setText(next);
    source?.reportRevision({ revision, origin: 'local-edit' });
  });

  // Views without a model of their own still have to show what storage brings.
  useLayoutEffect(() => {
    if (source === connectedTo.current && detach.current) return;
    disconnect();
    if (!source) return;
    connect(port.current ?? draft);
    if (port.current) return;
    source.reportRevision({ revision: draft.readSnapshot().revision, origin: 'model-initialization' });
  });
  useLayoutEffect(() => disconnect, [disconnect]);

  const switchMode = useStableEventCallback((next: EditorMode) => {
    if (next === mode) return;
    if (port.current) setText(draft.replaceContent(port.current.readSnapshot().content).content);
    setMode(next);
  });
  const [viewItems, setViewItems] = useState(NO_ITEMS);
  const control = useModeControl(props, mode, switchMode, viewItems);
  useModeShortcut(
    props.enableModeToggleShortcut === true && !hideSourceView,
    frame,
    useStableEventCallback(() => switchMode(mode === 'live' ? 'source' : 'live')),
  );

  const render = mode === 'live' ? props.renderLive : props.renderSource;
  return (
    <section ref={frame} className="editor-host">
      {render ? (
        <div
          className="editor-live-surface"
          data-scroll-owner={liveScrollOwner}
          data-mv-scrollbar={liveScrollOwner === 'frame' ? 'content' : undefined}
        >
          {render(text, {
            canEdit,
            onChange,
            onSourceRevisionChange,
            onSnapshotPortChange,
            onViewItemsChange: setViewItems,
          })}
        </div>
      ) : (
        <PlainTextEditor content={text} nodeName={nodeName} readOnly={!canEdit} onChange={onChange} />
      )}
      {control}
    </section>
  );
}

/** In the pane's menu if there is one, otherwise over the document. */
function useModeControl(
  props: TextEditorFrameProps,
  mode: EditorMode,
  switchMode: (mode: EditorMode) => void,
  viewItems: ViewItems,
): ReactNode {
  const { documentId, hideSourceView, modeControlPlacement = 'inline', liveModeIcon = 'edit' } = props;
  const { t } = useLocalization();
  const publishMenu = useEditorPaneMenuContributionPublisher();
  const inMenu = modeControlPlacement === 'pane-menu' && publishMenu !== null;
  const label = t('editor.mode.label');
  const liveLabel = props.liveModeLabel ?? t('editor.mode.live');
  const sourceLabel = props.sourceModeLabel ?? t('editor.mode.source');

  useLayoutEffect(() => {
    if (!inMenu || (hideSourceView && viewItems.length === 0)) return;
    const options = [
      { id: 'live', label: liveLabel, icon: <ModeIcon mode="live" liveModeIcon={liveModeIcon} /> },
      { id: 'source', label: sourceLabel, icon: <ModeIcon mode="source" liveModeIcon={liveModeIcon} /> },
    ];
    const setValue = (id: string): void => switchMode(id === 'live' ? 'live' : 'source');
    const choice = {
      kind: 'segmented',
      id: 'editor-view-mode',
      label,
      value: mode,
      options,
      setValue,
    } as const;
    publishMenu({ documentId, viewItems: hideSourceView ? viewItems : [choice, ...viewItems] });
    return () => publishMenu(null);
  }, [
    inMenu,
    hideSourceView,
    viewItems,
    publishMenu,
    documentId,
    label,
    liveLabel,
    sourceLabel,
    liveModeIcon,
    mode,
    switchMode,
  ]);

  if (hideSourceView || inMenu) return null;
  const modes = [
    ['live', liveLabel],
    ['source', sourceLabel],
  ] as const;
  return (
    <fieldset className="editor-mode-toggle" aria-label={label}>
      {modes.map(([id, name]) => (
        <button
          key={id}
          type="button"
          className={id === mode ? 'active' : undefined}
          title={name}
          aria-label={name}
          aria-pressed={id === mode}
          onClick={() => switchMode(id)}
        >
          <ModeIcon mode={id} liveModeIcon={liveModeIcon} />
        </button>
      ))}
    </fieldset>
  );
}

function ModeIcon({
  mode,
  liveModeIcon,
}: {
  readonly mode: EditorMode;
  readonly liveModeIcon: 'edit' | 'preview';
}): ReactNode {
  const Icon = mode === 'source' ? Code : liveModeIcon === 'edit' ? Pencil : Eye;
  return <Icon size={12} strokeWidth={1.75} aria-hidden />;
}

/** Ctrl or Cmd with "/" or Shift+M, while the focus is in the frame. */
function useModeShortcut(
  enabled: boolean,
  frame: React.RefObject<HTMLElement | null>,
  toggle: () => void,
): void {
  useEffect(() => {
    if (!enabled) return;
    const onKeyDown = (event: KeyboardEvent): void => {
      const { key, shiftKey, altKey, ctrlKey, metaKey } = event;
      const isShortcut = shiftKey ? key.toLowerCase() === 'm' : key === '/';
      if (!isShortcut || altKey || !(ctrlKey || metaKey) || event.defaultPrevented) return;
      if (!frame.current?.contains(event.target as Node)) return;
      event.preventDefault();
      toggle();
    };
    document.addEventListener('keydown', onKeyDown, { capture: true });
    return () => document.removeEventListener('keydown', onKeyDown, { capture: true });
  }, [enabled, frame, toggle]);
}
