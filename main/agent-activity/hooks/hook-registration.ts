/*
 * Connects the list of providers, the installed hook program and the configuration files.
 * Questions read the files anew each time, as no enrollment is kept in memory; changes pass
 * through a queue, then read, compare and write one file. The entries and the installed copy are
 * checked separately, so an enrollment can be exact while the copy is out of date.
 */
import path from 'node:path';
import type { AgentActivityProviderStatus } from '#shared/agent-activity/agent-activity-enrollment.ts';
import { createKeyedQueue } from '#shared/keyed-queue.ts';
import type { HookBridge } from './hook-bridge.ts';
import { readHookConfigFile, writeHookConfigFile } from './hook-config-file.ts';
import {
  findHookProvider,
  HOOK_PROVIDERS,
  type HookConfigForm,
  type HookProvider,
} from './hook-providers.ts';
import { changeOwnedHooks, inspectOwnedHooks, type OwnedCommand } from './owned-hooks.ts';

/**
 * Adds the application's hook to the configuration of agent programs, and takes it out again; only ever because the
 * user asks for it. What is registered stands in those files alone.
 */
export interface HookRegistration {
  getSnapshot(): Promise<readonly AgentActivityProviderStatus[]>;
  setEnabled(providerId: string, enabled: boolean): Promise<void>;
  /** Whether the program reports; null asks for any. Also brings the hook up to date. */
  isEnabled(providerId: string | null): Promise<boolean>;
}

type Enrollment = AgentActivityProviderStatus['enrollment'];

export function createHookRegistration(bridge: HookBridge, homeFolder: string): HookRegistration {
  const changes = createKeyedQueue<string>();

  // The mark leaves out the program that runs the hook, so entries written for another program are
  // still recognised as owned.
  const ownedBy = ({ providerId }: HookProvider): OwnedCommand => ({
    command: bridge.commandFor(providerId),
    mark: bridge.quotedPath,
  });
  const read = ({ file }: HookConfigForm) => readHookConfigFile(path.join(homeFolder, file));

  async function inspect(provider: HookProvider): Promise<Enrollment> {
    const form = provider.config;
    if (!form) return 'basic-only';
    const { config } = await read(form);
    return config ? inspectOwnedHooks(config, form, ownedBy(provider)) : 'needs-repair';
  }

  async function change(provider: HookProvider, form: HookConfigForm, enabled: boolean): Promise<void> {
    // The copy comes first: if it cannot be written, no configuration is left naming a hook that
    // is not there.
    if (enabled) await bridge.ensureCurrent();
    const file = await read(form);
    if (!file.config) throw new Error('AGENT_ACTIVITY_CONFIG_INVALID_JSON');
    const owned = ownedBy(provider);
    const wanted = enabled ? 'enabled' : 'not-configured';
    // Only the exact wanted state ends here, without touching the file. With two of the three
    // Codex entries present the answer is 'needs-repair', so both enabling and disabling go on.
    if (inspectOwnedHooks(file.config, form, owned) === wanted) return;
    const changed = changeOwnedHooks(file.config, form, owned, enabled);
    if (!changed) throw new Error('AGENT_ACTIVITY_CONFIG_INVALID_SCHEMA');
    await writeHookConfigFile(file, changed);
  }

  return Object.freeze({
    async getSnapshot() {
      const isCurrent = await bridge.isCurrent();
      const providers = HOOK_PROVIDERS.map(async (provider): Promise<AgentActivityProviderStatus> => {
        // A file that cannot be read marks its own provider alone and leaves the others in the
        // list.
        const found = await inspect(provider).catch((): Enrollment => 'needs-repair');
        const { providerId, displayName, config } = provider;
        const enrollment = found === 'enabled' && !isCurrent ? 'needs-repair' : found;
        return { providerId, displayName, enrollment, configurable: config !== null };
      });
      return Promise.all(providers);
    },
    async setEnabled(providerId: string, enabled: boolean) {
      const provider = findHookProvider(providerId);
      const form = provider?.config;
      if (!form) throw new Error('AGENT_ACTIVITY_PROVIDER_BASIC_ONLY');
      // A change rewrites the whole file from what it has read, so two for one provider must not
      // overlap.
      await changes.run(providerId, () => change(provider, form, enabled));
    },
    async isEnabled(providerId: string | null) {
      const asked = HOOK_PROVIDERS.filter(
        (provider) => providerId === null || provider.providerId === providerId,
      );
      // A failed read counts as not enabled, and an unknown provider leaves an empty list, which
      // answers false.
      const enrollments = await Promise.all(asked.map((provider) => inspect(provider).catch(() => null)));
      if (!enrollments.includes('enabled')) return false;
      // Reached only with an enabled provider, so that nothing is installed for users who have
      // enabled none.
      await bridge.ensureCurrent();
      return true;
    },
  });
}
