/*
 * Draws two settings rows for automatic commits: one switch for the whole app, and one per project
 * with a choice of interval. Both read a snapshot through useRemoteState, listen for later
 * snapshots and write back through its run function, together with the values to expect. The
 * project row stays hidden until the snapshot reports the app-wide opt-in and a repository. Its
 * detail line comes from useProgress, which picks one sentence out of the same snapshot.
 */
import { useCallback, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { PageMessageId } from '#localization/message-ids.ts';
import type { AutoCommitObstacle, AutoCommitPolicy, AutoCommitSnapshot } from '#shared/git/auto-commit.ts';
import type { DesktopWith } from '#shared/has-service.ts';
import { SettingsSelectRow, SettingsSwitchRow } from '../../settings/settings-parts.tsx';
import { useRemoteState } from '../../settings/use-remote-state.ts';

interface AutoCommitSettingsProps {
  readonly desktop: DesktopWith<'git-auto-commit'>;
  readonly rootPath: string;
}

/**
 * The choices are in minutes while the policy keeps milliseconds: 900000 is shown as "15", and
 * choosing 15 writes 15 * 60000 = 900000 again.
 */
const INTERVAL_MINUTES = [5, 15, 30, 60];

/** The others pass by themselves. */
const OBSTACLES: Partial<Record<AutoCommitObstacle, PageMessageId>> = {
  'operation-in-progress': 'settings.autoCommit.waiting',
  'user-staged-changes': 'settings.autoCommit.waiting',
  'named-branch-required': 'settings.autoCommit.noBranch',
  'author-identity-required': 'settings.autoCommit.noAuthor',
  'commit-signing-required': 'settings.autoCommit.signing',
  'too-many-new-files': 'settings.autoCommit.tooMany',
  'sensitive-file': 'settings.autoCommit.sensitive',
  'unsupported-file': 'settings.autoCommit.unsupported',
  'commit-rejected': 'settings.autoCommit.rejected',
  failed: 'settings.autoCommit.failed',
};

/** Whether the project commits its new files by itself. Shown where that can be. */
export function AutoCommitSettings({ desktop, rootPath }: AutoCommitSettingsProps): ReactNode {
  const { t, formatNumber } = useLocalization();
  // Both callbacks keep their identity until the bridge or the folder changes, so a mere redraw
  // does not hand the hook a new reader or subscription.
  const read = useCallback(() => desktop.getGitAutoCommitSettings({ rootPath }), [desktop, rootPath]);
  const subscribe = useCallback(
    (listener: (state: AutoCommitSnapshot) => void) =>
      desktop.onGitAutoCommitStateChanged((state) => {
        // Snapshots of other folders arrive here too and must not overwrite the state of this one.
        if (state.rootPath === rootPath) listener(state);
      }),
    [desktop, rootPath],
  );
  const { state, phase, run } = useRemoteState(read, subscribe);
  const detail = useProgress(state);
  // Comes after the hooks, which have to run in the same order on every render. It also covers the
  // time before the first snapshot, when the state is null.
  if (!state?.experimentalOptIn || !state.repository) return null;

  const { policy } = state;
  const { enabled, minimumIntervalMs } = policy;
  // Sends only the changed fields to the desktop side, but gives the expected state as a whole
  // policy, so that switching off, for example, keeps the interval beside it.
  const change = (changed: Partial<AutoCommitPolicy>) =>
    run(() => desktop.setGitAutoCommitWorkspacePolicy({ rootPath, ...changed }), {
      policy: { ...policy, ...changed },
    });
  return (
    <>
      <SettingsSwitchRow
        label={t('settings.autoCommit.title')}
        detail={detail}
        error={phase === 'failed' && t('settings.shared.notChanged')}
        checked={enabled}
        onChange={(checked) => change({ enabled: checked })}
      />
      {enabled && (
        <SettingsSelectRow
          label={t('settings.autoCommit.interval')}
          value={String(minimumIntervalMs / 60_000)}
          options={INTERVAL_MINUTES.map((minutes) => ({
            value: String(minutes),
            label: formatNumber(minutes, { style: 'unit', unit: 'minute', unitDisplay: 'long' }),
          }))}
          onChange={(minutes) => change({ minimumIntervalMs: Number(minutes) * 60_000 })}
        />
      )}
    </>
  );
}

/** Each project then has a switch of its own. */
export function AutoCommitOptInRow({
  desktop,
}: {
  readonly desktop: DesktopWith<'git-auto-commit'>;
}): ReactNode {
  const { t } = useLocalization();
  // Asks without a folder, as the opt-in does not belong to a project. Until the answer is there
  // the switch is off and disabled.
  const { state, phase, run } = useRemoteState(
    useCallback(() => desktop.getGitAutoCommitSettings({}), [desktop]),
    desktop.onGitAutoCommitStateChanged, // somebody may choose in another window
  );
  return (
    <SettingsSwitchRow
      label={t('settings.experimental.gitAutoCommit.title')}
      detail={t('settings.experimental.gitAutoCommit.detail')}
      error={phase === 'failed' && t('settings.shared.notChanged')}
      checked={state?.experimentalOptIn === true}
      disabled={state === null}
      onChange={(enabled) =>
        run(() => desktop.setGitAutoCommitExperimentalOptIn({ enabled }), { experimentalOptIn: enabled })
      }
    />
  );
}

/**
 * The order of the checks is the order of importance: switched off, running now, held up, next
 * run, last commit. The general description is left for when none of them applies.
 */
function useProgress(state: AutoCommitSnapshot | null): string {
  const { t, formatDate } = useLocalization();
  if (!state?.policy.enabled) return t('settings.autoCommit.detail');
  if (state.state === 'running') return t('settings.autoCommit.running');
  const { lastResult: result, nextRunAt } = state;
  // Only a last run without a commit can name an obstacle. A reason that is not in the table gives
  // undefined, and the line goes on to the next run.
  const obstacle = result?.commitId === null && OBSTACLES[result.reason];
  if (obstacle) return t(obstacle, { path: bidiIsolate(result.path ?? '') });
  if (nextRunAt !== null) {
    return t('settings.autoCommit.next', { time: formatDate(nextRunAt, { timeStyle: 'short' }) });
  }
  if (result?.commitId) {
    const time = formatDate(result.occurredAt, { timeStyle: 'short' });
    return t('settings.autoCommit.committed', { count: result.pathCount, time });
  }
  return t('settings.autoCommit.detail');
}
