/*
 * Drives the settings in a browser against hand-made, partial desktop bridges, to check what the
 * user sees when a service answers, refuses or reports a change by itself. Settings wires the
 * feature hooks to such a bridge and opens the whole dialog; the Git test renders its section
 * alone. Where news has to arrive later, a test keeps the listener that the page registers and
 * calls it itself. Expectations on elements retry until they hold, so no test waits by hand.
 */
import { useState, type ReactNode } from 'react';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import type { AgentActivityProviderStatus } from '#shared/agent-activity/agent-activity-enrollment.ts';
import type { LocalAgentInstallationSnapshot } from '#shared/agents/installed/installation-snapshot.ts';
import type { CloudAuthState } from '#shared/cloud/cloud-account-bridge.ts';
import type { CloudPublicSession } from '#shared/cloud/cloud-session.ts';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import type { DesktopWith } from '#shared/has-service.ts';
import type { ServiceName } from '#shared/service-families.ts';
import type { WorkspaceChange } from '#shared/files/workspace-watch-bridge.ts';
import type { AutoCommitSnapshot } from '#shared/git/auto-commit.ts';
import type { MarrovekWorkspaceConfig } from '#shared/git/marrovek-workspace-config.ts';
import type { TelemetryState } from '#shared/telemetry/telemetry-contract.ts';
import { render } from '#ui/fixtures/render.tsx';
import '#ui/kit/styles/index.css';
import { listAgentSettings } from '../agents/agent-settings-sections.tsx';
import { useCloudWorkspace } from '../cloud/use-cloud-workspace.tsx';
import { useAutoCommit } from '../git/auto-commit/use-auto-commit.tsx';
import { GitCloudSettingsSection } from '../git/settings/git-cloud-settings.tsx';
import { useTelemetry } from '../telemetry/use-telemetry.tsx';
import type { WindowContext, WindowFeature } from '../window/window-feature.ts';
import { DesktopSettingsDialog } from './settings-dialog.tsx';
import type { SettingsContext } from './settings-sections.tsx';

const noop = () => {};

interface SettingsProps {
  readonly desktop?: Partial<DesktopWith<ServiceName>>;
  readonly titlebarActions?: WindowFeature['titlebarActions'];
}

function Settings({ desktop: members, titlebarActions = [] }: SettingsProps): ReactNode {
  const [activeSection, setActiveSection] = useState('general');
  // The initializer runs once, so the bridge stays the same object when a click renders the dialog
  // again. A desktop prop that changed later would have no effect.
  const [desktop] = useState(() => {
    // By default no service is there and the build info never arrives. The test's members are
    // spread last, so its services replace the empty list.
    const always = { services: [], getBuildInfo: () => new Promise(noop) };
    return { ...always, ...members } as unknown as DesktopBridge;
  });
  // Holds nothing but the bridge; a feature hook that reads another field of the context gets
  // undefined here.
  const context = { desktop } as WindowContext;
  // The hooks run on each render in this order, as React requires, whether or not their service is
  // there. A feature that comes back as null is dropped below.
  const features = [
    { titlebarActions, settingsSections: listAgentSettings(desktop) },
    useCloudWorkspace(context, null),
    useTelemetry(context),
    useAutoCommit(context),
  ];
  return (
    <DesktopSettingsDialog
      features={features.filter((feature) => feature !== null)}
      activeSection={activeSection}
      onSelectSection={setActiveSection}
      desktop={desktop}
      projects={[{ id: 'garden', name: 'Garden', path: '/garden' } as SettingsContext['projects'][number]]}
      onUnlinkWorkspace={async () => {}}
      onClose={noop}
    />
  );
}

const open = (name: string) => page.getByRole('button', { name }).click();

test('usage data is off until the notice was seen, and goes by what the service answers', async () => {
  // The first call fails and later ones echo the level with the notice done, so the same click can
  // be tried against both answers.
  const setTelemetryLevel = vi
    .fn<(change: Pick<TelemetryState, 'level'>) => Promise<TelemetryState>>()
    .mockRejectedValueOnce(new Error('The disk is full.'))
    .mockImplementation(async ({ level }) => ({ level, noticeRequired: false }));
  render(
    <Settings
      desktop={{
        services: ['telemetry'],
        // The level alone would mean on; the pending notice must keep the checkbox off.
        getTelemetryState: async () => ({ level: 'basic', noticeRequired: true }),
        onTelemetryStateChanged: () => noop,
        setTelemetryLevel,
      }}
    />,
  );
  await open('Privacy');
  const usageData = page.getByRole('checkbox', { name: 'Anonymous usage data' });
  await expect.element(usageData).not.toBeChecked();
  await usageData.click();
  // The refused change has to show an alert and leave the box as it was.
  await expect.element(page.getByRole('alert')).toBeVisible();
  await expect.element(usageData).not.toBeChecked();
  await usageData.click();
  await expect.element(usageData).toBeChecked();
  expect(setTelemetryLevel).toHaveBeenLastCalledWith({ level: 'basic' });
});

test('a change of the project’s configuration keeps what others have written meanwhile', async () => {
  const unset = { service: 'github', remote: null, branch: null } as const;
  // Acts as the configuration file. Reads return it and writes replace it; an Error in its place
  // makes the next read fail.
  let file: MarrovekWorkspaceConfig | Error = {
    version: 3,
    sync: { sourceOfTruth: unset },
    git: { primaryRemote: null, watchedBranch: null },
    backup: { ...unset, enabled: false },
  };
  // Does nothing until the section starts to watch the folder; from then on it reports a change to
  // the section.
  let tell: (change: Partial<WorkspaceChange>) => void = noop;
  const desktop = {
    readMarrovekConfig: async () => {
      if (file instanceof Error) throw file;
      return file;
    },
    writeMarrovekConfig: async ({ config }) => (file = config),
    watchWorkspace: (_root, listener) => {
      tell = listener as typeof tell;
      // The ready promise never settles, so the section has to work without waiting for it.
      return { stop: noop, ready: new Promise(noop) };
    },
  } as Partial<DesktopWith<'git'>> as DesktopWith<'git'>;
  const git = {
    status: { isRepo: true, branches: ['main'], remotes: ['origin'], isInCloud: false },
    loading: false,
    error: null,
    refresh: noop,
    cloudRemote: null,
  };
  render(<GitCloudSettingsSection desktop={desktop} rootPath="/garden" git={git} cloudEnabled={false} />);
  const remote = page.getByRole('combobox', { name: 'Remote' });
  await expect.element(remote).toBeVisible();

  // Someone else writes a branch and an extra field, and tell isn't called, so the section has no
  // news of it. A write built from what was read at first would put branch back to null and lose
  // the note.
  const team = { ...unset, branch: 'release', note: 'by the team' };
  file = { ...file, sync: { sourceOfTruth: team } };
  await remote.selectOptions('origin');
  await expect.element(page.getByRole('combobox', { name: 'Branch' })).toHaveValue('release');
  // One choice lands in two places, the source of truth and primaryRemote. Fields that aren't
  // listed here are not compared.
  expect(file).toMatchObject({
    sync: { sourceOfTruth: { ...team, remote: 'origin' } },
    git: { primaryRemote: 'origin' },
  });

  // From here on a read fails, and the form must give way to the message instead of offering
  // values from before.
  file = new Error('Unsupported version: 4');
  tell({}); // anything may have changed
  await expect.element(page.getByRole('alert')).toHaveTextContent('Unsupported version: 4');
  await expect.element(remote).not.toBeInTheDocument();
});

test('an agent’s hook that cannot be written stays off and says so', async () => {
  const providers: readonly AgentActivityProviderStatus[] = [
    { providerId: 'codex', displayName: 'Codex', enrollment: 'not-configured', configurable: true },
    { providerId: 'claude', displayName: 'Claude Code', enrollment: 'not-configured', configurable: true },
    { providerId: 'pi', displayName: 'Pi Agent', enrollment: 'basic-only', configurable: false },
  ];
  // Only Codex is both found and configurable: Claude is not found and Pi can't be configured.
  // That leaves the single checkbox counted at the end.
  const results = [
    { agentId: 'codex', status: 'found' },
    { agentId: 'claude', status: 'not-found' },
  ];
  const desktop: Partial<DesktopWith<ServiceName>> = {
    services: ['agent-activity', 'local-agents'],
    getAgentActivityEnrollment: async () => providers,
    discoverLocalAgentInstallations: async () => ({ results }) as unknown as LocalAgentInstallationSnapshot,
    setAgentActivityEnrollment: async () => {
      throw new Error('AGENT_ACTIVITY_CONFIG_CONFLICT');
    },
  };
  render(<Settings desktop={desktop} />);
  await open('Local agents');
  await page.getByRole('checkbox', { name: 'Codex' }).click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('This couldn’t be changed.');
  // This looks once without retrying, which works because the alert above has shown that the page
  // is up.
  expect(page.getByRole('checkbox').elements()).toHaveLength(1);
  await expect.element(page.getByRole('checkbox')).not.toBeChecked();
});

test('a session of another service can only be ended', async () => {
  const session: CloudPublicSession = {
    expires_in: 0,
    expires_at: 0,
    user_id: 'ada',
    session_generation: '1',
    user_email: 'ada@example.org',
    api_base_url: 'https://old.example.org',
    status: 'restoring',
  };
  // Becomes the page's listener when it subscribes, so that clearCloudSession can push the new
  // state.
  let tell: (state: CloudAuthState) => void = noop;
  render(
    <Settings
      desktop={{
        services: ['cloud-account'],
        // Differs from the session's api_base_url, which is what makes it a session of another
        // service.
        readCloudConfiguration: async () => ({ apiBase: 'https://new.example.org', webOrigin: '' }),
        restoreCloudSession: async () => null,
        readCloudAuthState: async () => ({ status: 'restoring', session }),
        onCloudAuthStateChanged(listener) {
          tell = listener;
          return noop;
        },
        onCloudAuthError: () => noop,
        async clearCloudSession() {
          // The signed-out state comes through the listener before the call resolves; the answer
          // itself says only that it went well.
          tell({ status: 'signed-out', session: null });
          return { ok: true };
        },
      }}
    />,
  );
  await open('Account');
  await expect.element(page.getByText('https://old.example.org')).toBeVisible();
  // Comes after the old address is visible, since a page that is still empty would pass this check
  // too.
  expect(page.getByRole('button', { name: 'Sign in' }).elements()).toEqual([]);
  await open('Sign out');
  await expect.element(page.getByText('You are signed out.')).toBeVisible();
  await expect.element(page.getByRole('button', { name: 'Sign in' })).toBeEnabled();
});

test('the buttons of the title bar change places', async () => {
  const actions = [
    { id: 'changes', label: 'Changes' },
    { id: 'terminal', label: 'Terminal' },
  ];
  render(
    <Settings titlebarActions={actions.map((action) => ({ ...action, group: 'header', button: null }))} />,
  );
  const changes = page.getByRole('combobox', { name: 'Changes' });
  const terminal = page.getByRole('combobox', { name: 'Terminal' });
  // The places are shared out among the actions: with Terminal moved to first, Changes has to show
  // second though nobody touched its select.
  await terminal.selectOptions('First');
  await expect.element(changes).toHaveDisplayValue('Second');
  // Hiding Changes must not move Terminal, which stays first.
  await changes.selectOptions('Hidden');
  await expect.element(changes).toHaveDisplayValue('Hidden');
  await expect.element(terminal).toHaveDisplayValue('First');
});

test('a project tells what keeps it from committing its new files, and hears nothing of other projects', async () => {
  // Resolves with the listener once the page subscribes. A promise settles only once, so awaiting
  // it twice below gives the same listener.
  const { promise: listening, resolve: listen } =
    Promise.withResolvers<(state: AutoCommitSnapshot) => void>();
  const garden: AutoCommitSnapshot = {
    rootPath: '/garden',
    experimentalOptIn: true,
    repository: true,
    policy: { enabled: false, minimumIntervalMs: 300_000 },
    state: 'off',
    nextRunAt: null,
    lastResult: null,
  };
  // Echoes the change on top of garden; a change without enabled counts as off.
  const setGitAutoCommitWorkspacePolicy = vi.fn(async ({ enabled = false }) => ({
    ...garden,
    policy: { ...garden.policy, enabled },
  }));
  render(
    <Settings
      desktop={{
        services: ['git-auto-commit'],
        getGitAutoCommitSettings: async () => garden,
        setGitAutoCommitWorkspacePolicy,
        onGitAutoCommitStateChanged(listener) {
          listen(listener);
          return noop;
        },
      }}
    />,
  );
  await open('Garden');
  await page.getByRole('checkbox', { name: 'Commit new files automatically' }).click();
  await expect.element(page.getByLabelText('At most every')).toBeVisible();
  const policy = { ...garden.policy, enabled: true };
  const lastResult = { commitId: null, reason: 'sensitive-file', path: '.env', occurredAt: 1 } as const;
  // First the project's own news, a commit held back by .env, then a state of /kitchen with no
  // result. Taken for the garden's, the second would wipe the message and switch the policy off.
  (await listening)({ ...garden, policy, lastResult });
  (await listening)({ ...garden, rootPath: '/kitchen', policy: garden.policy });
  await expect.element(page.getByText(/\.env.* may contain passwords/)).toBeVisible();
});
