/*
 * Keeps one terminal session for as long as the tab's pane is mounted. The first effect creates
 * the session and enters it in the shared `sessions` map; the others pass on appearance,
 * visibility and focus through the ref. In the other direction, the session's state comes back
 * through `setState` and is written to the tab's snapshot. Dropped files become quoted paths that
 * are written to the shell as input.
 */
import { useEffect, useEffectEvent, useRef, useState, type DragEvent, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import { useEditorAppearanceRevision } from '#ui/appearance/editor-appearance.tsx';
import type {
  WorkbenchItemContext,
  WorkbenchItemPresentation,
} from '#ui/auxiliary-workbench/workbench-item.ts';
import {
  classifyReferenceDataTransfer,
  hasFileReferenceDataTransferSource,
} from '#ui/explorer/tree/explorer-reference-drag.ts';
import { useStableEventCallback } from '#ui/kit/hooks/use-stable-event-callback.ts';
import { quoteTerminalPaths, resolveDroppedTerminalPaths } from './dropped-terminal-paths.ts';
import type { TerminalDesktop } from './terminal-client.ts';
import './terminal-pane.css';
import {
  createTerminalSession,
  TERMINAL_STARTS,
  type TerminalSession,
  type TerminalState,
} from './terminal-session.ts';

interface TerminalPaneProps {
  readonly desktop: TerminalDesktop & DesktopBridge;
  readonly context: WorkbenchItemContext;
  readonly presentation: WorkbenchItemPresentation;
  /** So that the tab can be closed. */
  readonly sessions: Map<string, TerminalSession>;
}

/** The terminal of a tab, from its beginning to its end, in sight or not. */
export function TerminalPane({ desktop, context, presentation, sessions }: TerminalPaneProps): ReactNode {
  const { t } = useLocalization();
  const appearanceRevision = useEditorAppearanceRevision();
  const container = useRef<HTMLDivElement>(null);
  const session = useRef<TerminalSession | null>(null);
  const [state, setState] = useState(TERMINAL_STARTS);
  const [dropFailed, setDropFailed] = useState(false);
  // Held from the first render, because `report` writes its own title into the snapshot. Read
  // anew, `app 2` would become `app 2 2`.
  const [projectName] = useState(context.snapshot.title);
  const { item, project, recipeId } = context;
  const { isVisible, isFocused, focusRequest } = presentation;

  const say = useStableEventCallback(t); // the terminal outlives a change of the language
  // The number is chosen before this session enters the map, so it does not count itself. The
  // cleanup takes the entry out, which frees the number, and disposes of the session.
  const begin = useEffectEvent(() => {
    const started = createTerminalSession({
      desktop,
      container: container.current!,
      project,
      itemId: item.id,
      number: firstFreeNumber(sessions),
      launcherId: recipeId,
      t: say,
      onState: setState,
    });
    session.current = started;
    sessions.set(item.id, started);
    return () => {
      sessions.delete(item.id);
      started.dispose();
    };
  });
  // Must stay the first of these effects: they run in the order in which they are written, and the
  // ones below need `session.current` on mount. The container's ref is already set by then.
  useEffect(() => begin(), []);
  // oxlint-disable-next-line react/exhaustive-effect-dependencies -- the tokens that it reads have changed
  useEffect(() => session.current?.updateAppearance(), [appearanceRevision]);
  useEffect(() => session.current?.setVisible(isVisible), [isVisible]);
  // Runs on a new `focusRequest` as well, so a tab that is already focused can take the keys back.
  const takeKeys = useEffectEvent(() => {
    if (isFocused) session.current?.focus();
  });
  // oxlint-disable-next-line react/exhaustive-effect-dependencies -- these are when
  useEffect(() => takeKeys(), [isFocused, focusRequest]);

  const report = useEffectEvent(({ status, started, isBusy }: TerminalState) => {
    const { number } = session.current!;
    const title = t('terminal.sessionTitle', { number });
    context.updateSnapshot({
      ...context.snapshot,
      title: number === 1 ? projectName : `${projectName} ${number}`,
      status,
      running: isBusy,
      detail: started && `${title} — ${started.shell} — ${t(`terminal.status.${status}`)}`,
    });
  });
  // Depends on the state alone. `report` reads the latest context without being run by it, so its
  // own update of the snapshot cannot set it off again.
  useEffect(() => report(state), [state]);

  async function insertPaths(event: DragEvent): Promise<void> {
    const source = classifyReferenceDataTransfer(event.dataTransfer);
    // Other kinds of drop return before the event is touched, and are left to the elements around
    // and to the browser.
    if (source.kind !== 'workspace-entries' && source.kind !== 'files') return;
    // Has to come before the first `await`. Once the handler has given way, the browser would
    // already have done what it does with a dropped file.
    event.preventDefault();
    event.stopPropagation();
    setDropFailed(false);
    try {
      const paths = await resolveDroppedTerminalPaths(desktop, source, project.rootPath);
      session.current?.write(quoteTerminalPaths(paths, state.started?.inputShell ?? ''));
      // The drag began elsewhere, so the keys are brought to the terminal, where the user can go
      // on typing after the paths.
      session.current?.focus();
    } catch {
      setDropFailed(true);
    }
  }

  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the terminal inside takes the keys
    <div
      className="desktop-terminal-session"
      onDragOver={(event) => {
        // A browser allows a drop only where the drag over it was cancelled, so this is done just
        // for what `insertPaths` may be able to use.
        if (!hasFileReferenceDataTransferSource(event.dataTransfer)) return;
        event.preventDefault();
        event.stopPropagation();
        event.dataTransfer.dropEffect = 'copy';
      }}
      onDrop={(event) => void insertPaths(event)}
    >
      {dropFailed && (
        <p className="desktop-terminal-drop-error" role="alert">
          {t('terminal.dropFailed')}
        </p>
      )}
      <div className="desktop-terminal-scroller" data-mv-scrollbar="content">
        <div ref={container} className="desktop-terminal-host" dir="ltr" />
      </div>
    </div>
  );
}

/**
 * The smallest number from 1 that no open session has: with 1 and 3 taken it is 2, and with none
 * it is 1. The number of a closed terminal is therefore used again.
 */
function firstFreeNumber(sessions: ReadonlyMap<string, TerminalSession>): number {
  const taken = new Set([...sessions.values()].map(({ number }) => number));
  let number = 1;
  while (taken.has(number)) number += 1;
  return number;
}
