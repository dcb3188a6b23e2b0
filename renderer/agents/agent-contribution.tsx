/*
 * Describes agent conversations to the workbench as one kind of item: what can be started, and how
 * a tab begins, is drawn and is closed. The installed agents are turned into recipes for the
 * launcher, and one map of conversations, made once per contribution, is handed to the panes and
 * consulted on closing. The pane and the history browser are loaded on demand.
 */
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import { BUILT_IN_AGENT } from '#shared/agents/models/model-lease.ts';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import { hasService } from '#shared/has-service.ts';
import type {
  WorkbenchCreationRecipe,
  WorkbenchItemContribution,
} from '#ui/auxiliary-workbench/workbench-item.ts';
import { lazyComponent } from '#ui/kit/lazy-component.tsx';
import { endUnseenExecution } from '../item-hosts/end-execution.ts';
import { selectAgents, type InstalledAgents } from './installed-agents.ts';
import type { ConversationPaneProps } from './conversation/conversation-pane.tsx';
import type { AgentConversation } from './conversation/agent-conversation.ts';
import { AgentSetupPanel } from './setup/agent-setup-panel.tsx';
import type { AgentSetup } from './setup/agent-setup.ts';

/** Much code, which a window without a conversation does not load. */
const loadPane = () => import('./conversation/conversation-pane.tsx');
/**
 * Goes through the same loader as the early load in subscribe; a module is evaluated once, so the
 * two do not double the work.
 */
const ConversationPane = lazyComponent(async () => (await loadPane()).ConversationPane);

const HistoryBrowser = lazyComponent(async () => {
  const module = await import('./history/history-browser.tsx');
  return module.HistoryBrowser;
});

/** Conversations with agents as tabs of the workbench. Null in a build without them. */
export function createAgentContribution(
  desktop: DesktopBridge,
  installed: InstalledAgents,
  setup: AgentSetup | null,
  t: MessageFormatter,
  { onOpenDocument, onOpenModels }: Pick<ConversationPaneProps, 'onOpenDocument' | 'onOpenModels'>,
): WorkbenchItemContribution | null {
  if (!hasService(desktop, 'agents', 'item-executions')) return null;
  const conversations = new Map<string, AgentConversation>();
  const listRecipes = (
    agents: ReturnType<InstalledAgents['getSnapshot']>,
  ): readonly WorkbenchCreationRecipe[] => [
    ...agents.flatMap(({ runtimeId, displayName: label, agentId: iconKey, hindrance, version }) => {
      // The runtime id serves as the id of the recipe, so an agent without one cannot be offered.
      if (runtimeId === null) return [];
      const description = t('agent.launcher.agentDetail', { agent: bidiIsolate(label) });
      // Without a hindrance this spreads nothing, and the recipe has no detail key at all.
      const detail = hindrance && { detail: t(`agent.hindrance.${hindrance}.last`) };
      return { id: runtimeId, label, iconKey, description, version, ...detail };
    }),
    {
      id: BUILT_IN_AGENT,
      label: 'Built-in Agent',
      iconKey: 'built-in-agent',
      description: t('agent.launcher.builtInDetail'),
    },
  ];
  // Keeps hidden agents too, unlike the recipes below: the history and the first snapshot of a tab
  // can still find the name and icon of an agent that is no longer offered.
  const known = selectAgents(installed, listRecipes);
  const recipes = selectAgents(installed, (agents) =>
    listRecipes(agents.filter(({ isHidden }) => !isHidden)),
  );
  return {
    kind: 'agent-chat',
    launcherTitle: 'agent.launcher.title',
    maximumItems: 12,
    minimumSizeOf: () => ({ width: 280, height: 180 }),
    recipes: {
      ...recipes,
      subscribe(listener) {
        // Not awaited, so the subscription is in place at once while the code loads.
        void loadPane(); // whoever sees the agents may choose one
        return recipes.subscribe(listener);
      },
    },
    refresh: { label: 'agent.launcher.scanAgain', run: installed.refresh },
    history: {
      title: 'agent.history.title',
      renderBrowser: (history) => <HistoryBrowser {...history} desktop={desktop} installed={known} />,
    },
    renderSetup: () => setup && <AgentSetupPanel setup={setup} installed={installed} />,
    initialSnapshot(recipeId) {
      const recipe = known.getSnapshot().find(({ id }) => id === recipeId);
      // An id that matches no known recipe serves as the icon key itself, and the title falls back
      // to the general name.
      const iconKey = recipe?.iconKey ?? recipeId;
      return { title: recipe?.label ?? t('agent.name'), iconKey, status: 'starting', running: false };
    },
    renderItem: (context, presentation) => (
      <ConversationPane
        {...{ desktop, installed, setup, context, presentation, conversations }}
        {...{ agents: recipes, onOpenDocument, onOpenModels }}
      />
    ),
    // Only a running conversation asks first; any other closes at once.
    decideClose: ({ snapshot: { running, title } }) =>
      running
        ? {
            kind: 'confirm',
            tone: 'danger',
            dialog: {
              title: t('terminal.closeDialog.title', { title }),
              detail: t('agent.closeDialog.detail'),
              actionLabel: t('terminal.closeDialog.confirm'),
            },
          }
        : { kind: 'close' },
    async close({ item, project }) {
      const conversation = conversations.get(item.id);
      // An item without an entry in the map has no conversation object to close, so its execution
      // is ended by project and item id. Either way the end is awaited, and a failure rejects
      // instead of giving true.
      await (conversation ? conversation.close() : endUnseenExecution(desktop, project, item.id));
      return true;
    },
  };
}
