/*
 * Makes a page from the document's text and draws the pages of the succession over one another's
 * lifetime. Each run of the main effect makes one page: it reads a session, builds its HTML in a
 * scheduled task, gets an address for it if it can, and adds it to the succession. When that wants
 * a newer page it raises `turn`, and the effect runs again. The page before is not ended by this;
 * its ending waits until the next one is seen.
 */
import { useEffect, useEffectEvent, useReducer, useState, type ReactNode } from 'react';
import type { TextViewDocumentModel } from '../../../documents/models/text-view-document-model.ts';
import { useEditorTaskController, useEditorTaskOwner } from '../../../documents/open-document-context.tsx';
import { editorTaskScheduler } from '../../../documents/tasks/editor-task-scheduler.ts';
import { useStoreState } from '../../../kit/hooks/use-store-state.ts';
import { HTML_VISUAL_MAX_CHARS } from '../source/source-index.ts';
import { useViewerServices } from '../../viewer-services.tsx';
import { EditedPage } from './edited-page.tsx';
import { buildHtmlEditingProjection } from './editing-projection.ts';
import { createPageSuccession } from './page-succession.ts';
import type { HtmlVisualSession } from './visual-session.ts';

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

/** A page that is edited as it looks. */
export function HtmlVisualSurface(props: HtmlVisualSurfaceProps): ReactNode {
  const { model, path, registerPrepare } = props;
  const { documentProjection } = useViewerServices();
  const owner = useEditorTaskOwner();
  const createController = useEditorTaskController();
  const [turn, makeNext] = useReducer((count: number) => count + 1, 0);
  const [succession] = useState(() => createPageSuccession(makeNext));
  const pages = useStoreState(succession);
  // Read when a page is built, without being a dependency: another address alone makes no new
  // page.
  const getFileUrl = useEffectEvent(() => props.fileUrl);
  const onUnavailable = useEffectEvent(props.onUnavailable);

  useEffect(() => {
    const request = createController();
    const { signal } = request;
    let session: HtmlVisualSession | null = null;
    let close: () => unknown = () => {};
    succession.begin();
    function build(): string {
      // Kept outside `build`, so that the cleanup can dispose of the session even when it turns
      // out to be invalid.
      session = succession.read(model, path);
      if (!session.valid) throw new Error('unsupported');
      return buildHtmlEditingProjection(session.index, getFileUrl(), session.id);
    }
    async function show(): Promise<void> {
      // Two bytes for each UTF-16 unit: 1,000 characters count as 2,000, and the limit is reckoned
      // in the same way.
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
      // The lease may arrive after this run was given up, and is then closed instead of shown.
      if (signal.aborted) return void close();
      succession.add({ session: session!, source: lease ? { src: lease.url } : { srcDoc: task.value } });
    }
    show().catch(() => {
      // A run that was given up is no failure of the page.
      if (!signal.aborted) onUnavailable();
    });
    return () => {
      request.abort();
      // The ending reads `session` and `close` when it runs, not now, so it also finds what was
      // set in the meantime.
      succession.makeRoom(() => {
        session?.dispose();
        close();
      });
    };
  }, [model, path, owner, turn, documentProjection, createController, succession]);

  // Whoever goes to another window while writing sees from there what others have changed.
  useEffect(() => {
    addEventListener('blur', succession.renewSoon);
    return () => removeEventListener('blur', succession.renewSoon);
  }, [succession]);

  useEffect(
    () => () => {
      // On unmounting, the cleanup of the main effect runs before this one and has left the ending
      // of the last page, which no next page would set off. This effect therefore has to stay
      // below it.
      succession.endOthers();
      registerPrepare(null);
    },
    [succession, registerPrepare],
  );

  return (
    <div className="html-visual">
      {pages.map(({ session, source }) => (
        <EditedPage key={session.id} {...props} session={session} source={source} succession={succession} />
      ))}
    </div>
  );
}
