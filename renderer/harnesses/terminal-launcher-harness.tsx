/*
 * Shows the workbench at a chosen width, theme and text scale, and prints the latest choice as
 * text beneath it. Fixture tools supply the agents, and the store keeps the items that choices
 * create; these draw nothing, so the printed line is where a choice can be read. In the driven
 * scenarios a global function sets the discovered agents for as long as the screen is mounted.
 */
import { useEffect, useState, useSyncExternalStore, type ReactNode } from 'react';
import type { LocalAgentInstallationId } from '#shared/agents/installed/installation-ids.ts';
import { AuxiliaryWorkbench } from '#ui/auxiliary-workbench/auxiliary-workbench.tsx';
import {
  DEFAULT_TYPOGRAPHY_PREFERENCES,
  withTypographyScale,
} from '#ui/appearance/typography/typography-preferences.ts';
import { TYPOGRAPHY_SCALES } from '#ui/appearance/typography/typography-scales.ts';
import { createFixtureTools } from './fixture-tools.ts';
import { useFixtureWorkbench } from './fixture-workbench.tsx';
import { readChoice, readCount } from './harness-options.ts';
import { HarnessScreen } from './harness-screen.tsx';

const AGENTS: readonly LocalAgentInstallationId[] = ['codex', 'claude', 'cursor', 'opencode', 'pi', 'hermes'];

/**
 * What can be begun beside the documents; nothing of it begins, but the line below names the choice. With a `scenario`,
 * the driver says by `__launcherDiscoverySmoke` which agents are found; "setup" also offers to set some up.
 */
export function TerminalLauncherSmokeHarness(): ReactNode {
  const scenario = readChoice('scenario', ['none', 'discovery', 'setup'], 'none');
  const isDriven = scenario !== 'none';
  // Kept within 280 to 760: 200 becomes 280, 900 becomes 760, and 420 stays.
  const width = Math.min(760, Math.max(280, readCount('width', 420)));
  // Made once, so that the store and the global function work on the same tools across renders.
  const [tools] = useState(() =>
    createFixtureTools({
      agents: isDriven ? null : AGENTS,
      offered: scenario === 'setup' ? ['codex', 'cursor'] : [],
    }),
  );
  const store = useFixtureWorkbench(tools, (each) => ({ ...each, renderItem: () => null }));
  const { items } = useSyncExternalStore(store.subscribe, store.getSnapshot);
  // A map iterates in insertion order, so this takes its last entry: kind `terminal` with recipe
  // `codex` reads `terminal:codex`. An empty map gives `undefined`, shown as `idle`.
  const chosen = [...items.values()].map(({ item, recipeId }) => `${item.kind}:${recipeId}`).at(-1);
  useEffect(() => {
    if (!isDriven) return;
    Reflect.set(globalThis, '__launcherDiscoverySmoke', { setDiscovery: tools.setAgents });
    return () => void Reflect.deleteProperty(globalThis, '__launcherDiscoverySmoke');
  }, [isDriven, tools]);
  return (
    <HarnessScreen
      className="terminal-harness"
      mode={readChoice('theme', ['light', 'dark'], 'dark')}
      typography={withTypographyScale(
        DEFAULT_TYPOGRAPHY_PREFERENCES,
        readChoice('scale', TYPOGRAPHY_SCALES, 'medium'),
      )}
    >
      <section style={{ width }}>
        <AuxiliaryWorkbench store={store} isOpen />
      </section>
      <output>{chosen ?? 'idle'}</output>
    </HarnessScreen>
  );
}
