import { useEffect, useReducer, useRef, useState, type ReactNode } from 'react';
import type { TextViewDocumentModel } from '../../../documents/models/text-view-document-model.ts';
import { useEditorTaskController, useEditorTaskOwner } from '../../../documents/open-document-context.tsx';
import { editorTaskScheduler } from '../../../documents/tasks/editor-task-scheduler.ts';
import { useStableEventCallback } from '../../../kit/hooks/use-stable-event-callback.ts';
import type { PageSource } from '../preview/use-page-source.ts';
import { HTML_VISUAL_MAX_CHARS } from '../source/source-index.ts';
import { useViewerServices } from '../../viewer-services.tsx';
import type { HtmlPoint } from './bridge-messages.ts';
import { EditedPage, type WrittenElement, type WrittenPlace } from './edited-page.tsx';
import { buildHtmlEditingProjection } from './editing-projection.ts';
import { HtmlVisualSession, type HtmlTextChange } from './visual-session.ts';

interface HtmlVisualSurfaceProps {
  readonly model: TextViewDocumentModel;
  readonly path: string;
  readonly title: string;
  readonly fileUrl: string | null;
  readonly canEdit: boolean;
  /** Gets what has to be awaited before the document leaves this view, and null when it has left. */
  readonly registerPrepare: (prepare: (() => Promise<void>) | null) => void;
  /** The page can only be looked at, and edited as source. */
  readonly onUnavailable: () => void;
}

/** Whoever has finished one text may have pressed on the next. */
const PAUSE_MS = 500;

interface ShownPage {
  readonly session: HtmlVisualSession;
  readonly source: PageSource;
}

/**
 * A page that is edited as it looks. When others write to it, a new one is made, and takes its place as soon as it can be
 * seen, unless somebody writes on the page before: that stays until they have finished.
 */
export function HtmlVisualSurface(props: HtmlVisualSurfaceProps): ReactNode {
  const { model, path, registerPrepare } = props;
  const { documentProjection } = useViewerServices();
  const owner = useEditorTaskOwner();
  const createController = useEditorTaskController();
  const [turn, rebuild] = useReducer((count: number) => count + 1, 0);
  const [pages, setPages] = useState<readonly ShownPage[]>([]);
  const scroll = useRef<HtmlPoint>({ x: 0, y: 0 });
  /** What others have written may be far away, and nobody should take it back unseen. */
  const moved = useRef<number | null>(null);
  const seen = useRef<HtmlVisualSession | null>(null);
  const written = useRef<WrittenElement | null>(null);
  /** The one before, which was being written when the page had to follow others: so it goes on in the next one. */
  const left = useRef<WrittenElement | null>(null);
  /** The pointer is down on the page that is seen, which has to stay for the click. */
  const isPressed = useRef(false);
  const isMaking = useRef(false);
  /** Others have written since the latest page was made. */
  const isOutdated = useRef(false);
  const pause = useRef(0);
  /** Of pages that had to make room, or will. */
  const endings = useRef<(() => void)[]>([]);

  const onForeignChange = useStableEventCallback(
    (session: HtmlVisualSession, findTextChange: (id: string) => HtmlTextChange | null) => {
      isOutdated.current = true;
      const element = written.current;
      if (element && element.session !== session) return;
      const change = element && findTextChange(element.id);
      if (element && change) {
        element.join(change);
        if (document.hasFocus()) return;
        // Who has gone to another window may be changing the page there, and looks here how it comes out.
        left.current = element;
      }
      written.current = null;
      if (!isMaking.current) rebuild();
    },
  );
  const renewSoon = useStableEventCallback(() => {
    clearTimeout(pause.current);
    if (isMaking.current || written.current || isPressed.current || !isOutdated.current) return;
    pause.current = window.setTimeout(rebuild, PAUSE_MS);
  });
  const onWriting = useStableEventCallback((session: HtmlVisualSession, element: WrittenElement | null) => {
    if (element === null && written.current?.session !== session) return;
    written.current = element;
    renewSoon();
  });
  const onPress = useStableEventCallback((isHeld: boolean) => {
    isPressed.current = isHeld;
    renewSoon();
  });
  const onMade = useStableEventCallback((session: HtmlVisualSession) => {
    isMaking.current = false;
    if (!written.current && !isPressed.current) return true;
    isOutdated.current = true;
    setPages((all) => all.filter((each) => each.session !== session));
    return false;
  });
  const endLater = useStableEventCallback((end: () => void) => void endings.current.push(end));
  const endOthers = useStableEventCallback(() => endings.current.splice(0).forEach((end) => end()));
  const onSeen = useStableEventCallback((session: HtmlVisualSession) => {
    seen.current = session;
    setPages((all) => all.filter((each) => each.session === session));
    endOthers();
    renewSoon();
  });
  const onUnavailable = useStableEventCallback(props.onUnavailable);
  const getScroll = useStableEventCallback(() => scroll.current);
  const onScroll = useStableEventCallback((place: HtmlPoint) => void (scroll.current = place));
  const onMoved = useStableEventCallback((place: number) => void (moved.current = place));
  const takeMoved = useStableEventCallback(() => {
    const place = moved.current;
    moved.current = null;
    return place;
  });
  const takeWritten = useStableEventCallback((): WrittenPlace | null => {
    const element = left.current;
    left.current = null;
    const start = element?.session.read(element.id)?.start;
    const caret = element?.findCaret();
    return start === undefined || caret === undefined ? null : { start, caret };
  });
  const getFileUrl = useStableEventCallback(() => props.fileUrl);

  useEffect(() => {
    const request = createController();
    const { signal } = request;
    let session: HtmlVisualSession | null = null;
    let close: () => unknown = () => {};
    isMaking.current = true;
    function build(): string {
      isOutdated.current = false;
      const made = new HtmlVisualSession(model, path, (find) => onForeignChange(made, find));
      session = made;
      if (!made.valid) throw new Error('unsupported');
      return buildHtmlEditingProjection(made.index, getFileUrl(), made.id);
    }
    async function show(): Promise<void> {
      const inputBytes = 2 * model.editorState.doc.length;
      const task = await editorTaskScheduler.acquire(
        {
          owner: owner ?? { scope: 'standalone', instance: path, generation: turn },
          kind: 'html-projection',
          inputBytes,
          maxInputBytes: 2 * HTML_VISUAL_MAX_CHARS,
          priority: 'interactive',
          signal,
        },
        () => ({ value: build(), stop() {} }),
      );
      await task.close();
      const lease = await documentProjection?.create(path, task.value, signal);
      close = () => lease?.close().catch(() => {});
      if (signal.aborted) return void close();
      const page = { session: session!, source: lease ? { src: lease.url } : { srcDoc: task.value } };
      setPages((all) => [...all.filter((each) => each.session === seen.current), page]);
    }
    show().catch(() => {
      if (!signal.aborted) onUnavailable();
    });
    return () => {
      clearTimeout(pause.current);
      request.abort();
      endLater(() => {
        session?.dispose();
        close();
      });
    };
  }, [
    model,
    path,
    owner,
    turn,
    documentProjection,
    createController,
    endLater,
    onForeignChange,
    onUnavailable,
    getFileUrl,
  ]);

  useEffect(
    () => () => {
      endOthers();
      registerPrepare(null);
    },
    [endOthers, registerPrepare],
  );

  return (
    <div className="html-visual">
      {pages.map(({ session, source }) => (
        <EditedPage
          key={session.id}
          {...props}
          session={session}
          source={source}
          getScroll={getScroll}
          onScroll={onScroll}
          onMoved={onMoved}
          takeMoved={takeMoved}
          takeWritten={takeWritten}
          onWriting={onWriting}
          onPress={onPress}
          onMade={onMade}
          onSeen={onSeen}
        />
      ))}
    </div>
  );
}
