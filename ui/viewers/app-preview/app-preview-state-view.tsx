/*
 * Shows a panel in place of the app, chosen by status: a failure with its facts and ways out, a
 * stop with a run button, and for every other status the progress of a start. The facts come from
 * the last known runtime and the logs, and unknown ones are dropped before they are drawn. The
 * failure text is picked from the error detail and the runtime's reason. It keeps no state; the
 * buttons call back to the caller.
 */
import { Play, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { PageMessageId } from '#localization/message-ids.ts';
import { Button } from '../../kit/controls/button.tsx';
import { EmptyState } from '../../kit/controls/empty-state.tsx';
import { PulseGridLoader } from '../../kit/controls/loading-indicator.tsx';
import type { AppPreviewViewState } from './app-preview-session.ts';

interface AppPreviewStateViewProps {
  readonly appName: string;
  readonly state: AppPreviewViewState;
  /**
   * Disables only the buttons that run the app; setup, logs and cancel stay usable.
   */
  readonly canRun: boolean;
  readonly onRun: () => void;
  readonly onEditSetup: () => void;
  readonly onViewLogs: () => void;
  readonly onCancel: () => void;
}

/** In place of an app that can't be shown: it starts, it has stopped, or it has failed. */
export function AppPreviewStateView(props: AppPreviewStateViewProps): ReactNode {
  const { appName, state, canRun, onRun, onEditSetup, onViewLogs, onCancel } = props;
  const { status, runtime, error, logs } = state;
  const { t } = useLocalization();
  // For reading only: an argument that contains a space is not quoted.
  const command = runtime?.command?.join(' ');
  // The empty object stands in while there is no runtime, so each of these becomes null.
  const { cwd = null, url = null, exitCode = null } = runtime ?? {};

  if (status === 'error') {
    const facts: readonly Fact[] = [
      ['editor.app.setup.command', command],
      ['editor.app.setup.folder', cwd],
      ['editor.app.setup.exitCode', exitCode],
      ['editor.app.setup.lastOutput', getLastOutput(logs)],
    ];
    // An alert is announced at once, while the progress panel below uses the politer status role.
    return (
      <div className="app-state" data-mv-scrollbar="content" role="alert">
        <EmptyState
          icon={<TriangleAlert size={22} strokeWidth={1.75} aria-hidden />}
          title={t('editor.app.setup.failureTitle')}
          description={t(getFriendlyFailure(error?.detail ?? '', runtime?.reason ?? null))}
          action={
            <>
              <Button onClick={onEditSetup}>{t('editor.app.setup.edit')}</Button>
              <Button onClick={onViewLogs}>{t('editor.app.setup.viewLogs')}</Button>
              <Button tone="primary" disabled={!canRun} onClick={onRun}>
                {t('editor.app.setup.tryAgain')}
              </Button>
            </>
          }
        />
        <Facts facts={facts} />
      </div>
    );
  }
  if (status === 'stopped') {
    return (
      <div className="app-state" data-mv-scrollbar="content">
        <EmptyState
          title={t('editor.app.stoppedName', { name: bidiIsolate(appName) })}
          description={t('editor.app.stoppedHint')}
          action={
            <Button
              tone="primary"
              leadingIcon={<Play size={14} strokeWidth={1.75} aria-hidden />}
              disabled={!canRun}
              onClick={onRun}
            >
              {t('editor.app.run')}
            </Button>
          }
        />
      </div>
    );
  }
  const facts: readonly Fact[] = [
    ['editor.app.setup.command', command],
    ['editor.app.setup.folder', cwd],
    ['editor.app.setup.waitingFor', url],
  ];
  // Idle lands here too, but without the cancel button, which needs a start under way.
  return (
    <div className="app-state" data-mv-scrollbar="content" role="status">
      <EmptyState
        icon={<PulseGridLoader ariaHidden />}
        title={t('editor.app.setup.startingTitle')}
        description={t('editor.app.setup.startingDetail')}
        action={status === 'starting' && <Button onClick={onCancel}>{t('common.action.cancel')}</Button>}
      />
      <Facts facts={facts} />
    </div>
  );
}

type Fact = readonly [label: PageMessageId, value: string | number | null | undefined];

/** Those that are known. */
function Facts({ facts }: { readonly facts: readonly Fact[] }): ReactNode {
  const { t } = useLocalization();
  // A plain truth test would also drop exit code 0, which is a known value.
  const known = facts.filter(([, value]) => value !== null && value !== undefined && value !== '');
  // The comparison yields false for an empty list, which React doesn't draw; a bare length would
  // show up as 0.
  return (
    known.length > 0 && (
      <dl className="app-facts">
        {known.map(([label, value]) => (
          <div key={label}>
            <dt>{t(label)}</dt>
            <dd dir="ltr">{value}</dd>
          </div>
        ))}
      </dl>
    )
  );
}

/**
 * The first match wins, so the order matters. "Process exited: module not found" is reported as an
 * ended process, not as a failed preflight, though it matches both. A disturbed page comes before
 * even a known reason, and an empty detail without a reason ends at the generic text.
 */
function getFriendlyFailure(detail: string, reason: string | null): PageMessageId {
  const says = (words: RegExp): boolean => words.test(detail);
  if (says(/has disturbed/i)) return 'common.failure.pageDisturbs';
  if (reason === 'process-exit' || says(/process exited/i)) return 'editor.app.setup.failureProcess';
  if (reason === 'health-timeout' || says(/become ready|health/i)) return 'editor.app.setup.failureTimeout';
  if (reason === 'preflight' || says(/not found|missing|no such file/i)) {
    return 'editor.app.setup.failurePreflight';
  }
  return says(/cancel/i) ? 'editor.app.setup.failureCancelled' : 'editor.app.setup.failureGeneric';
}

/** The last thing that the app itself has said. */
function getLastOutput(logs: string): string | null {
  // Trimmed, so that indented lines are also recognized by how they begin, and blank ones are
  // empty.
  const lines = logs.split(/\r?\n/).map((line) => line.trim());
  // Lines that begin with `[marrovek]` are passed over, so a closing "[marrovek] Stopping" gives
  // way to the "KeyError: 3" before it.
  const last = lines.findLast((line) => line !== '' && !line.startsWith('[marrovek]'));
  // Node ends with its version, after the error and its stack.
  const error = last?.startsWith('Node.js v') ? lines.findLast((line) => /^\w*Error\b.*:/.test(line)) : null;
  // If the last line is "Node.js v24.1.0", the search goes back to "Error: Cannot find module
  // 'express'". When no such line exists, the version line itself is used. Empty logs give null,
  // and a long line is cut to 220 characters.
  return (error ?? last)?.slice(0, 220) ?? null;
}
