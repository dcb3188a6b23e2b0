/*
 * Lists the settings sections for agents that this desktop can serve, asking the bridge for its
 * services before it adds each one. The views come through dynamic imports wrapped in
 * `lazyComponent`. The local agents section also takes what the caller wants to show inside it,
 * and writes its switch for file indicators to the preferences.
 */
import { Bot, Plug } from 'lucide-react';
import type { ReactNode } from 'react';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import { hasService } from '#shared/has-service.ts';
import { lazyComponent } from '#ui/kit/lazy-component.tsx';
import { agentFileActivityIndicators } from '../preferences/preferences.ts';
import type { SettingsSection } from '../window/window-feature.ts';

const LocalAgentHooksSection = lazyComponent(
  async () => (await import('../agent-activity/local-agent-hooks-settings.tsx')).LocalAgentHooksSection,
);
const ModelConnectionsSettingsView = lazyComponent(
  async () => (await import('./models/model-connections-settings.tsx')).ModelConnectionsSettingsView,
);

/** `agentSetup` stands on the page of local agents, which tells it how often the user has refreshed it. */
export function listAgentSettings(
  desktop: DesktopBridge,
  agentSetup: (refreshes: number) => ReactNode = () => null,
): readonly SettingsSection[] {
  // Local agents stand before model connections. Without the services the list stays empty.
  const sections: SettingsSection[] = [];
  if (hasService(desktop, 'agent-activity', 'local-agents')) {
    sections.push({
      group: 'agents',
      id: 'agents',
      labelId: 'settings.localAgentHooks.title',
      icon: Bot,
      view: (
        <LocalAgentHooksSection
          desktop={desktop}
          onActivityIndicatorsEnabledChange={(enabled) => agentFileActivityIndicators.set({ enabled })}
        >
          {agentSetup}
        </LocalAgentHooksSection>
      ),
    });
  }
  // The view gets `desktop.modelConnections` as its client, so it is added only behind this
  // question.
  if (hasService(desktop, 'model-connections')) {
    sections.push({
      group: 'agents',
      id: 'models',
      labelId: 'settings.modelConnections.title',
      icon: Plug,
      view: <ModelConnectionsSettingsView client={desktop.modelConnections} />,
    });
  }
  return sections;
}
