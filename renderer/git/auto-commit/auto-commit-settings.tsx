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
  const read = useCallback(() => desktop.getGitAutoCommitSettings({ rootPath }), [desktop, rootPath]);
  const subscribe = useCallback(
    (listener: (state: AutoCommitSnapshot) => void) =>
      desktop.onGitAutoCommitStateChanged((state) => {
        if (state.rootPath === rootPath) listener(state);
      }),
    [desktop, rootPath],
  );
  const { state, phase, run } = useRemoteState(read, subscribe);
  const detail = useLastResult(state);
  if (!state?.experimentalOptIn || !state.repository) return null;

  const { policy } = state;
  const { enabled, minimumIntervalMs } = policy;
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
  const { state, phase, run } = useRemoteState(
    useCallback(() => desktop.getGitAutoCommitSettings({}), [desktop]),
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

function useLastResult(state: AutoCommitSnapshot | null): string {
  const { t, formatDate } = useLocalization();
  const result = state?.policy.enabled ? state.lastResult : null;
  if (result?.commitId) {
    const time = formatDate(result.occurredAt, { timeStyle: 'short' });
    return t('settings.autoCommit.committed', { count: result.pathCount, time });
  }
  const obstacle = result?.commitId === null && OBSTACLES[result.reason];
  if (!obstacle) return t('settings.autoCommit.detail');
  return t(obstacle, { path: bidiIsolate(result.path ?? '') });
}
