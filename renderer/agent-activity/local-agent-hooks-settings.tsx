/*
 * Shows a settings page with a switch for each listed agent program, and changes the enrolment
 * behind it. One read fetches the enrolment and the installed programs together; useRemoteState
 * holds its result and phase, and both refreshing and switching go through its run function. After
 * a switch the state is read anew instead of being patched, and the parent learns whether any
 * provider is enabled. A failed switch marks its own row, while a failed read shows an alert with
 * a retry.
 */
import { RefreshCw } from 'lucide-react';
import { useCallback, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { PageMessageId } from '#localization/message-ids.ts';
import type { AgentActivityProviderStatus } from '#shared/agent-activity/agent-activity-enrollment.ts';
import type { DesktopWith } from '#shared/has-service.ts';
import { resolveAgentBrand } from '#ui/kit/agent-brands/agent-brand-catalog.ts';
import { AgentBrandImage } from '#ui/kit/agent-brands/agent-brand-image.tsx';
import { Button, IconButton } from '#ui/kit/controls/button.tsx';
import { DesktopSettingsSubsection, SettingsPage, SettingsSwitchRow } from '../settings/settings-parts.tsx';
import { useRemoteState } from '../settings/use-remote-state.ts';

interface LocalAgentHooksSectionProps {
  readonly desktop: DesktopWith<'agent-activity' | 'local-agents'>;
  /** Files show what agents do to them while one of the programs tells it. */
  readonly onActivityIndicatorsEnabledChange: (enabled: boolean) => void;
  /** Stands above, and is told how often the user has refreshed the page. */
  readonly children: (refreshes: number) => ReactNode;
}

interface LocalAgentHooks {
  readonly providers: readonly AgentActivityProviderStatus[];
  readonly installedIds: readonly string[];
}

/** Which agent programs tell MarroVek what they do to files. */
export function LocalAgentHooksSection({
  desktop,
  onActivityIndicatorsEnabledChange,
  children,
}: LocalAgentHooksSectionProps): ReactNode {
  const { t } = useLocalization();
  // Depends on desktop alone, so useRemoteState gets the same function from render to render.
  // Without an argument the discovery gets an empty request; only refresh asks for a new scan.
  const read = useCallback(
    async (request = {}): Promise<LocalAgentHooks> => {
      // If either call fails the whole read fails, so enrolment is never shown beside a missing
      // list of installations.
      const [providers, { results }] = await Promise.all([
        desktop.getAgentActivityEnrollment(),
        desktop.discoverLocalAgentInstallations(request),
      ]);
      // A retained result counts as installed just like a found one; any other status leaves the
      // agent out.
      const installed = results.filter(({ status }) => status === 'found' || status === 'retained');
      return { providers, installedIds: installed.map(({ agentId }) => agentId) };
    },
    [desktop],
  );
  const { state, phase, run } = useRemoteState(read);
  // Holds a single id, so starting another switch or a refresh clears the mark of the row that
  // failed before.
  const [failedId, setFailedId] = useState<string | null>(null);
  const [refreshes, setRefreshes] = useState(0);
  const isBusy = phase === 'busy';
  // Until there is a state both lists are empty, and the phase decides whether the page says that
  // it is loading or that there is nothing.
  const { providers, installedIds } = state ?? { providers: [], installedIds: [] };

  function refresh(): void {
    setFailedId(null);
    setRefreshes(refreshes + 1);
    run(() => read({ refresh: true }));
  }

  function change(providerId: string, enabled: boolean): void {
    run(async () => {
      setFailedId(null);
      // The catch turns a refused change into a mark on the row and lets the read below go on, so
      // the switch falls back to what the service reports.
      await desktop.setAgentActivityEnrollment({ providerId, enabled }).catch(() => setFailedId(providerId));
      const next = await read();
      // Judged over all providers and not by the argument: switching one off while another stays
      // enabled still reports true.
      onActivityIndicatorsEnabledChange(next.providers.some(({ enrollment }) => enrollment === 'enabled'));
      return next;
    });
  }

  // An enrolment that is enabled or needs repair keeps its row even when the program is not found,
  // so its switch stays within reach. A provider that is neither installed nor enrolled is left
  // out, and so is one that is not configurable.
  const listed = providers.filter(
    ({ providerId, enrollment, configurable }) =>
      configurable &&
      (installedIds.includes(providerId) || enrollment === 'enabled' || enrollment === 'needs-repair'),
  );
  return (
    <SettingsPage
      title={t('settings.localAgentHooks.title')}
      detail=""
      action={
        <IconButton
          label={t('settings.localAgentHooks.refresh')}
          icon={<RefreshCw size={14} strokeWidth={1.75} />}
          disabled={isBusy}
          onClick={refresh}
        />
      }
    >
      {children(refreshes)}
      <DesktopSettingsSubsection
        title={t('settings.localAgentHooks.presence')}
        detail={t('settings.localAgentHooks.detail')}
      >
        {listed.map((provider) => (
          <SettingsSwitchRow
            key={provider.providerId}
            icon={<AgentSign id={provider.providerId} />}
            label={provider.displayName}
            detail={t(localAgentHookStatusText(provider, installedIds.includes(provider.providerId)))}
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
      </DesktopSettingsSubsection>
    </SettingsPage>
  );
}

function AgentSign({ id }: { readonly id: string }): ReactNode {
  const brand = resolveAgentBrand({ id });
  // Without a known brand the row simply has no image.
  return brand && <AgentBrandImage brandId={brand.id} width={16} height={16} />;
}

function localAgentHookStatusText(
  { enrollment }: AgentActivityProviderStatus,
  isDetected: boolean,
): PageMessageId {
  // Enrolment is asked before detection, so an enabled provider reads as installed even when its
  // program was not found.
  if (enrollment === 'enabled') return 'settings.localAgentHooks.status.installed';
  if (enrollment === 'needs-repair') return 'settings.localAgentHooks.status.needsRepair';
  return isDetected
    ? 'settings.localAgentHooks.status.notInstalled'
    : 'settings.localAgentHooks.status.agentMissing';
}
