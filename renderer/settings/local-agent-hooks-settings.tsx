/*
 * Lists agent programs with a switch for each, which turns on or off whether that program reports
 * its activity. Two sources are joined: the enrollment state read through the bridge, and the ids
 * of detected programs, which the caller supplies. Both refreshing and switching run through `run`
 * and end with a freshly read snapshot, so the rows follow what the bridge reports and not what
 * was clicked.
 */
import { RefreshCw } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { PageMessageId } from '#localization/message-ids.ts';
import type { AgentActivityProviderStatus } from '#shared/agents/agent-activity-enrollment.ts';
import { resolveAgentBrand } from '#ui/kit/agent-brands/agent-brand-catalog.ts';
import { AgentBrandImage } from '#ui/kit/agent-brands/agent-brand-image.tsx';
import { Button, IconButton } from '#ui/kit/controls/button.tsx';
import type { DesktopWith } from './desktop-members.ts';
import { SettingsPage, SettingsSwitchRow } from './settings-parts.tsx';
import { useRemoteState } from './use-remote-state.ts';

/** What the search for agent programs has found. */
export interface LocalAgentsPort {
  /**
   * Compared with the `providerId` of the enrollment state, so both must use the same ids.
   */
  readonly detectedAgentIds: readonly string[];
  readonly agentPhase: 'idle' | 'loading' | 'ready' | 'error';
  readonly onRefreshAgents: () => Promise<void>;
  /**
   * Told after each switch whether at least one provider is enabled, not which one changed.
   */
  readonly onActivityIndicatorsEnabledChange: (enabled: boolean) => void;
}

interface LocalAgentHooksSectionProps extends LocalAgentsPort {
  /**
   * Both members are optional on the bridge, so the caller must have made sure that they exist, as
   * `hasMembers` does.
   */
  readonly desktop: DesktopWith<'getAgentActivityEnrollment' | 'setAgentActivityEnrollment'>;
}

/** Which agent programs tell MarroVek what they do to files. */
export function LocalAgentHooksSection(props: LocalAgentHooksSectionProps): ReactNode {
  const { desktop, detectedAgentIds, agentPhase } = props;
  const { t } = useLocalization();
  const { state, phase, run } = useRemoteState(desktop.getAgentActivityEnrollment);
  // Holds one id: the provider whose last switch failed. The next switch or refresh clears it.
  const [failedId, setFailedId] = useState<string | null>(null);
  // 'idle' counts as busy because the search has not begun; otherwise the page would say that
  // there are no agents before anyone had looked.
  const isBusy = phase === 'busy' || agentPhase === 'idle' || agentPhase === 'loading';

  function refresh(): void {
    setFailedId(null);
    run(async () => {
      // Both run side by side, and the snapshot is handed over when both are done. If either
      // fails, the whole refresh fails.
      const [snapshot] = await Promise.all([desktop.getAgentActivityEnrollment(), props.onRefreshAgents()]);
      return snapshot;
    });
  }

  function change(providerId: string, enabled: boolean): void {
    run(async () => {
      setFailedId(null);
      // A failure is noted for the row and goes no further, so the state is still read afterwards
      // and the switch shows what really holds.
      await desktop.setAgentActivityEnrollment({ providerId, enabled }).catch(() => setFailedId(providerId));
      const snapshot = await desktop.getAgentActivityEnrollment();
      // Worked out from all providers: if one is switched off while another stays enabled, the
      // result is still true. 'needs-repair' does not count as enabled.
      props.onActivityIndicatorsEnabledChange(
        snapshot.providers.some(({ enrollment }) => enrollment === 'enabled'),
      );
      return snapshot;
    });
  }

  // A provider that is not detected stays listed while it is enabled or needs repair, so that it
  // can still be switched. One that is not configurable is left out in every case.
  const listed = (state?.providers ?? []).filter(
    ({ providerId, enrollment, configurable }) =>
      configurable &&
      (detectedAgentIds.includes(providerId) || enrollment === 'enabled' || enrollment === 'needs-repair'),
  );
  // A provider that needs repair shows as off, so switching it on sends `enabled: true` again. The
  // empty or loading text gives way to the error, so the two never stand together.
  return (
    <SettingsPage
      title={t('settings.localAgentHooks.title')}
      detail={t('settings.localAgentHooks.detail')}
      action={
        <IconButton
          label={t('settings.localAgentHooks.refresh')}
          icon={<RefreshCw size={14} strokeWidth={1.75} />}
          disabled={isBusy}
          onClick={refresh}
        />
      }
    >
      {listed.map((provider) => (
        <SettingsSwitchRow
          key={provider.providerId}
          icon={<AgentSign id={provider.providerId} />}
          label={provider.displayName}
          detail={t(localAgentHookStatusText(provider, detectedAgentIds.includes(provider.providerId)))}
          error={provider.providerId === failedId && t('settings.localAgentHooks.status.error')}
          checked={provider.enrollment === 'enabled'}
          onChange={(enabled) => change(provider.providerId, enabled)}
        />
      ))}
      {phase === 'failed' && (
        <div className="desktop-settings-row desktop-settings-row-control" role="alert">
          {t('settings.localAgentHooks.error')}
          <Button onClick={refresh}>{t('settings.localAgentHooks.retry')}</Button>
        </div>
      )}
      {phase !== 'failed' && listed.length === 0 && (
        <p className="desktop-utility-empty" role="status">
          {t(isBusy ? 'settings.localAgentHooks.loading' : 'settings.localAgentHooks.empty')}
        </p>
      )}
    </SettingsPage>
  );
}

/**
 * Draws no icon when the catalog knows no brand for the id.
 */
function AgentSign({ id }: { readonly id: string }): ReactNode {
  const brand = resolveAgentBrand({ id });
  return brand && <AgentBrandImage brandId={brand.id} width={16} height={16} />;
}

/**
 * Enrollment is looked at before detection: an enabled provider reads as installed even if its
 * program was not found.
 */
function localAgentHookStatusText(
  { enrollment }: AgentActivityProviderStatus,
  isDetected: boolean,
): PageMessageId {
  if (enrollment === 'enabled') return 'settings.localAgentHooks.status.installed';
  if (enrollment === 'needs-repair') return 'settings.localAgentHooks.status.needsRepair';
  return isDetected
    ? 'settings.localAgentHooks.status.notInstalled'
    : 'settings.localAgentHooks.status.agentMissing';
}
