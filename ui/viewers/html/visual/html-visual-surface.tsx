import { useEffect, useReducer, useRef, useState, type ReactNode } from 'react';
import type { TextViewDocumentModel } from '../../../documents/editing/text-view-document-model.ts';
import { useEditorTaskController, useEditorTaskOwner } from '../../../documents/open-document-context.tsx';
import { editorTaskScheduler } from '../../../documents/tasks/editor-task-scheduler.ts';
import { useStableEventCallback } from '../../../kit/hooks/use-stable-event-callback.ts';
import type { PageSource } from '../preview/use-page-source.ts';
import { HTML_VISUAL_MAX_CHARS } from '../source/source-index.ts';
import { useViewerServices } from '../../viewer-services.tsx';
import type { HtmlPoint } from './bridge-messages.ts';
import { EditedPage, type WrittenElement } from './edited-page.tsx';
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

/** A page that is edited as it looks. When others write to it, a new one takes its place as soon as that can be seen. */
export function HtmlVisualSurface(props: HtmlVisualSurfaceProps): ReactNode {
  const { model, path } = props;
  const { documentProjection } = useViewerServices();
  const owner = useEditorTaskOwner();
  const createController = useEditorTaskController();
  const [turn, rebuild] = useReducer((count: number) => count + 1, 0);
  const [pages, setPages] = useState<readonly ShownPage[]>([]);
  const scroll = useRef<HtmlPoint>({ x: 0, y: 0 });
  /** What is being written to. The page around it may be out of date until then. */
  const written = useRef<WrittenElement | null>(null);
  const isOutdated = useRef(false);
  const pause = useRef(0);

  const onForeignChange = useStableEventCallback((findTextChange: (id: string) => HtmlTextChange | null) => {
    const change = written.current && findTextChange(written.current.id);
    if (!written.current || !change) return rebuild();
    isOutdated.current = true;
    written.current.join(change);
  });
  const onWriting = useStableEventCallback((element: WrittenElement | null) => {
    written.current = element;
    clearTimeout(pause.current);
    if (element === null && isOutdated.current) pause.current = window.setTimeout(rebuild, PAUSE_MS);
  });
  const onUnavailable = useStableEventCallback(props.onUnavailable);
  const getScroll = useStableEventCallback(() => scroll.current);
  const onScroll = useStableEventCallback((place: HtmlPoint) => void (scroll.current = place));
  const getFileUrl = useStableEventCallback(() => props.fileUrl);

  useEffect(() => {
    const request = createController();
    const { signal } = request;
    let session: HtmlVisualSession | null = null;
    let close: () => unknown = () => {};
    isOutdated.current = false;
    function build(): string {
      session = new HtmlVisualSession(model, path, onForeignChange);
      if (!session.valid) throw new Error('unsupported');
      return buildHtmlEditingProjection(session.index, getFileUrl(), session.id);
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
      setPages((shown) => [...shown.slice(-1), page]);
    }
    show().catch(() => {
      if (!signal.aborted) onUnavailable();
    });
    return () => {
      clearTimeout(pause.current);
      request.abort();
      session?.dispose();
      close();
    };
  }, [
    model,
    path,
    owner,
    turn,
    documentProjection,
    createController,
    onForeignChange,
    onUnavailable,
    getFileUrl,
  ]);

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
          onWriting={onWriting}
          onReady={() => setPages((shown) => shown.filter((each) => each.session === session))}
        />
      ))}
    </div>
  );
}
