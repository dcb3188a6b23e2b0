/*
 * Shows one configured app through a session made for its controller and path. The state of the
 * session yields the address, the address and the counters yield the key of the frame, and that
 * key decides when the frame counts as ready. The preview stays mounted in the other modes, only
 * hidden and inert, so the page in it keeps running under the source, the logs or the settings. An
 * address that is refused, or a page that floods the window, replaces the frame by an error
 * although the session still says it is running.
 */
import { ExternalLink, Power, RefreshCw, RotateCw } from 'lucide-react';
import { useEffect, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { AppPreviewController } from '../../core/app-preview.ts';
import { ToolButton } from '../../kit/controls/button.tsx';
import { useMadeFor } from '../../kit/hooks/use-made-for.ts';
import { useStoreState } from '../../kit/hooks/use-store-state.ts';
import { useVisibleFrameReadiness } from '../surface/use-visible-frame-readiness.ts';
import { AppBar, ModeButtons, type AppPreviewMode } from './app-bar.tsx';
import { createAppPreviewSession, type AppPreviewViewState } from './app-preview-session.ts';
import { AppPreviewStateView } from './app-preview-state-view.tsx';
import { resolveAppPreviewFrameUrl, SandboxedAppFrame } from './sandboxed-app-frame.tsx';
import { AppPreviewSetupView } from './setup/app-preview-setup-view.tsx';

interface ConfiguredAppProps {
  readonly path: string;
  readonly appName: string;
  readonly content: string;
  /** Null where the host runs no apps. */
  readonly apps: AppPreviewController | null;
  /**
   * Kept by the caller, which sets it back to the preview when new content or a new setup arrives.
   */
  readonly mode: AppPreviewMode;
  readonly onModeChange: (mode: AppPreviewMode) => void;
  readonly onConfigured: (content: string) => void;
  /** The source, while it is shown. */
  readonly children: ReactNode;
}

/** The running app. It stays as it is while its source, its output or its settings lie over it. */
export function ConfiguredApp(props: ConfiguredAppProps): ReactNode {
  const { path, appName, content, apps, mode, onModeChange, onConfigured, children } = props;
  const { t } = useLocalization();
  const session = useMadeFor([apps, path], () => createAppPreviewSession(apps, path));
  const own = useStoreState(session);
  const { runtime } = own;
  const [reloads, setReloads] = useState(0);
  const [isFlooding, setFlooding] = useState(false);

  // An address counts only while the runtime is running. One left over from another status is
  // ignored.
  const runningUrl = runtime?.status === 'running' ? runtime.url : null;
  // While flooding, the address is null, which takes the frame out of the page and ends its
  // messages.
  const url = isFlooding ? null : resolveAppPreviewFrameUrl(runningUrl);
  // Lays an error over the status of the session when there is a running address but none to show.
  // The session itself is untouched, so stopping and opening outside, which look at own and
  // runningUrl, remain possible. Flooding is asked first because it makes url null for a good
  // address too.
  const state = runningUrl !== null && url === null ? { ...own, ...(isFlooding ? FLOODING : UNSAFE) } : own;
  // Makes a click handler that clears the flooding before it starts the app. Without that the
  // frame would stay away after a restart. The start function is called bare, so the methods of
  // the session passed here must work without their object.
  const anew = (start: () => void) => () => {
    setFlooding(false);
    start();
  };
  // A different key means a new frame. Runtime 'r1' in generation 0 gives 'r1:0:0', and one click
  // on reload makes it 'r1:0:1', which loads the page again without touching the process. It is
  // null exactly when there is no address.
  const key = url && [runtime?.runtimeId ?? url, runtime?.generation ?? 0, reloads].join(':');
  const { ready, onFrameLoad } = useVisibleFrameReadiness(key);
  const isPreview = mode === 'preview';
  // An error and a stopped app are final until the user acts, so they are shown at once. Any other
  // status without a ready frame is a wait, idle included.
  const isWaiting = isPreview && !ready && state.status !== 'error' && state.status !== 'stopped';
  const isSlow = useIsSlow(isWaiting);
  const isBusy = isWaiting && !isSlow; // until then, the document before this one stays on the screen

  useEffect(() => {
    // Reads the output at once and then every second, but only while it is shown. Leaving the logs
    // or getting another session clears the timer.
    if (mode !== 'logs') return;
    void session.refreshLogs();
    const timer = setInterval(() => void session.refreshLogs(), OUTPUT_MS);
    return () => clearInterval(timer);
  }, [mode, session]);

  return (
    <section
      className="app-viewer"
      aria-label={appName}
      aria-busy={isBusy}
      data-document-surface-ready={!isBusy}
    >
      <AppBar name={appName} status={state.status} label={t(STATUS_LABELS[state.status])}>
        <ModeButtons
          modes={['preview', 'source', 'logs', 'settings']}
          mode={mode}
          onModeChange={onModeChange}
        />
        {isPreview && (
          <>
            <span role="separator" />
            <ToolButton
              icon={RotateCw}
              label={t('editor.app.reload')}
              disabled={url === null}
              onClick={() => setReloads(reloads + 1)}
            />
            <span role="separator" />
            <ToolButton
              icon={RefreshCw}
              label={t('editor.app.restart')}
              disabled={!apps?.restart || own.status === 'starting'}
              onClick={anew(session.restart)}
            />
            <ToolButton
              icon={Power}
              label={t('editor.app.stop')}
              disabled={!apps?.stop || !['running', 'starting'].includes(own.status)}
              onClick={() => void session.stop()}
            />
            <ToolButton
              icon={ExternalLink}
              label={t('editor.app.openBrowser')}
              disabled={!apps?.openExternal || runningUrl === null}
              data-mv-interaction="navigation"
              onClick={() => void apps?.openExternal?.(path).catch(() => {})} // the app itself is still there
            />
          </>
        )}
      </AppBar>
      <div className="app-viewer__layers">
        <div className="app-viewer__preview" data-hidden={!isPreview || undefined} inert={!isPreview}>
          {url !== null && key !== null ? (
            <SandboxedAppFrame
              key={key}
              url={url}
              title={appName}
              busy={isBusy}
              onLoad={onFrameLoad}
              onFlood={() => setFlooding(true)}
            />
          ) : (
            (!isWaiting || isSlow) && (
              <AppPreviewStateView
                appName={appName}
                state={state}
                canRun={apps !== null}
                onRun={anew(session.run)}
                onEditSetup={() => onModeChange('settings')}
                onViewLogs={() => onModeChange('logs')}
                onCancel={() => void session.stop()}
              />
            )
          )}
        </div>
        {children}
        {mode === 'logs' && <Logs text={own.logs} />}
        {mode === 'settings' && (
          <AppPreviewSetupView
            appName={appName}
            appPath={path}
            content={content}
            controller={apps}
            onConfigured={onConfigured}
            onCancel={() => onModeChange('preview')}
          />
        )}
      </div>
    </section>
  );
}

/**
 * Spread over the state of the session, so it must carry both the status and the error. The
 * literal types from as const keep it assignable to that state.
 */
const UNSAFE = {
  status: 'error',
  error: { code: 'start-failed', detail: 'App Preview URL is not safe to embed.' },
} as const;

const FLOODING = {
  status: 'error',
  error: { code: 'start-failed', detail: 'The page has disturbed the rest of the window.' },
} as const;

/**
 * The satisfies clause makes a status without a label a type error.
 */
const STATUS_LABELS = {
  idle: 'editor.app.status.idle',
  starting: 'editor.app.status.starting',
  running: 'editor.app.status.running',
  stopped: 'editor.app.status.stopped',
  error: 'editor.app.status.needsAttention',
} as const satisfies Record<AppPreviewViewState['status'], string>;

function Logs({ text }: { readonly text: string }): ReactNode {
  const { t } = useLocalization();
  return (
    <div className="app-logs" role="log" aria-label={t('editor.app.logsLabel')} data-mv-scrollbar="content">
      {text === '' ? <p>{t('editor.app.noLogs')}</p> : <pre dir="ltr">{text}</pre>}
    </div>
  );
}

/** Nobody is told of new output. */
const OUTPUT_MS = 1_000;
/**
 * A wait shorter than half a second shows no waiting view, which would only flicker.
 */
const SLOW_MS = 500;

function useIsSlow(isWaiting: boolean): boolean {
  const [isSlow, setSlow] = useState(false);
  // The timer follows isWaiting alone, so a start and the loading after it count as one wait as
  // long as no ready frame comes between. A wait of 300 ms never becomes slow. One of 700 ms is
  // slow for its last 200, and the cleanup then resets it for the next.
  useEffect(() => {
    if (!isWaiting) return;
    const timer = setTimeout(() => setSlow(true), SLOW_MS);
    return () => {
      clearTimeout(timer);
      setSlow(false);
    };
  }, [isWaiting]);
  return isSlow;
}
