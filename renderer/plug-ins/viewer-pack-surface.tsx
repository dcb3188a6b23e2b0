/*
 * Reserves a place in the pane for a pack's page and keeps a session running there. The outer
 * component derives a key from what identifies a session, and the inner one opens the session,
 * follows its state and place, and ends it on cleanup. Events flow in from the port: states decide
 * between the place and an error message, and presses are passed on to the pane. A changed file
 * reloads the page, or starts over if the session has failed.
 */
import { useEffect, useEffectEvent, useReducer, useRef, useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { ViewerPackContribution } from '#shared/plug-ins/viewer-pack-records.ts';
import { useDocumentSurfaceState } from '#ui/editor-area/document-view/document-surface-host.tsx';
import { EditorUnavailableState } from '#ui/viewers/surface/editor-unavailable-state.tsx';
import { followPlace } from '#ui/viewers/surface/follow-place.ts';
import type { EditorDocument, ViewerEnvironment } from '#ui/viewers/viewer-contract.ts';
import { useViewerServices } from '#ui/viewers/viewer-services.tsx';
import { LOADING, openPackSession, type PackSession } from './pack-sessions.ts';
import type { ViewerPackPort } from './viewer-packs.ts';
import './viewer-pack-surface.css';

interface ViewerPackSurfaceProps {
  readonly packs: ViewerPackPort;
  readonly document: EditorDocument;
  readonly contribution: ViewerPackContribution;
  /** The folder that holds the document, and its place in there. */
  readonly rootPath: string;
  readonly relativePath: string;
  readonly openExternalFile: ViewerEnvironment['openExternalFile'];
}

/** The place of a pack that shows a document. The pack's page lies over it. */
export function DesktopViewerPackSurface(props: ViewerPackSurfaceProps): ReactNode {
  const { contribution, rootPath, relativePath } = props;
  const [attempt, tryAgain] = useReducer((count: number) => count + 1, 0);
  // A change in any of these mounts the view anew, which ends the old session and starts from
  // "loading". The hash and the time of installation are among them because a pack can be replaced
  // under the same plugin ID. `attempt` serves solely to change the key when the user tries again.
  const session = [attempt, contribution.contentHash, contribution.installedAt, rootPath, relativePath];
  return <ViewerPackSession key={session.join('\n')} {...props} onRetry={tryAgain} />;
}

/** Programs write a file in several steps. */
const QUIET_MS = 300;

function ViewerPackSession({
  packs,
  document,
  contribution,
  rootPath,
  relativePath,
  openExternalFile,
  onRetry,
}: ViewerPackSurfaceProps & { readonly onRetry: () => void }): ReactNode {
  const { t } = useLocalization();
  const { revision } = useViewerServices();
  const isCommitted = useDocumentSurfaceState() === 'committed';
  const element = useRef<HTMLDivElement>(null);
  const session = useRef<PackSession>(null);
  const [state, setState] = useState(LOADING);
  const { pluginId } = contribution;

  useEffect(() => {
    if (!isCommitted) return; // the page would lie over the document that is still shown
    const place = element.current!;
    // `followPlace` returns the first place and reports later ones. Its callback reads `id`, which
    // is declared further down, so it must not run before the session is open.
    const shown = new AbortController();
    const bounds = followPlace(place, shown.signal, (next) =>
      packs.setBounds({ sessionId: id, bounds: next }),
    );
    const opened = openPackSession(packs, { pluginId, rootPath, relativePath }, bounds);
    const { id, state: told } = opened;
    session.current = opened;
    // Taken once right away: a session begun ahead may already be ready or have failed, and a
    // subscription alone would miss what came before it.
    const takeState = () => setState(told.getState());
    takeState();
    const stops = [
      told.subscribe(takeState),
      packs.onSessionPressed((pressed) => {
        // The pane around takes it for a press of its own, and becomes the active one.
        if (pressed.sessionId === id) place.dispatchEvent(new PointerEvent('pointerup', { bubbles: true }));
      }),
      opened.end,
    ];
    // Following stops first, so that no bounds are sent for a session that has ended; `opened.end`
    // comes last, after the listeners are gone.
    return () => {
      shown.abort();
      for (const stop of stops) stop();
    };
  }, [packs, isCommitted, pluginId, rootPath, relativePath]);

  // Reads the latest state and `onRetry` without making them dependencies, so a change of state
  // does not set off a reload. Which of the two runs is settled when the timer starts, but
  // `reload` looks up the session when it fires.
  const showChanged = useEffectEvent(() => {
    const reload = () => session.current && packs.reloadSession({ sessionId: session.current.id });
    return setTimeout(state.status === 'error' ? onRetry : reload, QUIET_MS);
  });
  // A further revision clears the timer that is waiting. With revisions at 0, 100 and 200 ms, a
  // single reload follows at 500 ms.
  useEffect(() => {
    const timer = showChanged();
    return () => clearTimeout(timer);
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- another revision may be another document
  }, [revision]);

  const viewer = bidiIsolate(contribution.label);
  const { status, message } = state;
  // On an error the place is hidden and not removed, because the effect still holds this element.
  // An error without a message gets a general text; with one, its explanation is added.
  return (
    <>
      <div
        ref={element}
        className="viewer-pack-surface"
        role="status"
        aria-label={t('workspace.viewerPack.surfaceAria', { viewer })}
        aria-busy={(isCommitted && status === 'loading') || undefined}
        hidden={status === 'error'}
      />
      {status === 'error' && (
        <EditorUnavailableState
          message={
            message === undefined
              ? t('workspace.viewerPack.reportedError', { viewer })
              : t('workspace.viewerPack.activationFailed', {
                  viewer,
                  detail: bidiIsolate(explainFailure(state, t)),
                })
          }
          documentPath={document.path}
          openExternalFile={openExternalFile}
          onRetry={onRetry}
        />
      )}
    </>
  );
}
