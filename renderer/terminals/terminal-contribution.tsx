/*
 * Tells the workbench which terminals can be made, how they first look, how they are drawn and
 * when they may close. The `sessions` map joins these parts: a pane enters its session when it
 * mounts and removes it when it unmounts, and sizing and closing look it up by item id. A tab
 * without a mounted pane has no entry, so closing it asks the desktop bridge instead.
 */
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import { hasService } from '#shared/has-service.ts';
import { selectAgents, type InstalledAgents } from '../agents/installed-agents.ts';
import type {
  WorkbenchCreationRecipe,
  WorkbenchItemContribution,
} from '#ui/auxiliary-workbench/workbench-item.ts';
import { lazyComponent } from '#ui/kit/lazy-component.tsx';
import { endUnseenExecution, findItemExecution } from '../item-hosts/end-execution.ts';
import type { TerminalSession } from './terminal-session.ts';

/** A terminal draws itself; that takes much code, which a window without one does not load. */
const TerminalPane = lazyComponent(async () => (await import('./terminal-pane.tsx')).TerminalPane);

const SHELL = 'shell';

/** Terminals as tabs of the workbench. Null in a build without them. */
export function createTerminalContribution(
  desktop: DesktopBridge,
  installed: InstalledAgents,
  t: MessageFormatter,
): WorkbenchItemContribution | null {
  if (!hasService(desktop, 'terminals', 'item-executions')) return null;
  const sessions = new Map<string, TerminalSession>();
  // The plain shell comes first, then the agents that have a terminal and are not hidden. An
  // agent's id is also its icon key, on which `initialSnapshot` relies.
  const recipes = selectAgents(installed, (agents): readonly WorkbenchCreationRecipe[] => [
    { id: SHELL, label: t('terminal.launcher.shell'), description: t('terminal.launcher.shellDetail') },
    ...agents
      .filter(({ terminal, isHidden }) => terminal && !isHidden)
      .map(({ agentId, displayName }) => ({
        id: agentId,
        label: displayName,
        iconKey: agentId,
        description: t('terminal.launcher.agentDetail', { agent: bidiIsolate(displayName) }),
      })),
  ]);
  return {
    kind: 'terminal',
    launcherTitle: 'terminal.launcher.title',
    maximumItems: 32,
    // The fixed size serves until a session exists and can tell its own.
    minimumSizeOf: (itemId) => sessions.get(itemId)?.leastSize() ?? { width: 240, height: 152 },
    recipes,
    // The title is the last part of the path, without separators at its end: `/home/me/app/` gives
    // `app`. A bare `/` has no such part and is shown as it is.
    initialSnapshot: (recipeId, { rootPath }) => ({
      iconKey: recipeId === SHELL ? null : recipeId,
      title: /[^/\\]+(?=[/\\]*$)/u.exec(rootPath)?.[0] ?? rootPath,
      status: 'starting',
      running: false,
    }),
    renderItem: (context, presentation) => <TerminalPane {...{ desktop, context, presentation, sessions }} />,
    async decideClose({ item, project, snapshot: { status, title } }) {
      const hasEnded = status === 'exited' || status === 'error';
      const session = sessions.get(item.id);
      // A session that fails to answer counts as busy, so the user is asked rather than losing
      // work. Without a session, the tab is at rest if no execution is found for it.
      const isAtRest = async () =>
        session
          ? session.isAtRest().catch(() => false)
          : (await findItemExecution(desktop, project, item.id)) === undefined;
      if (hasEnded || (await isAtRest())) return { kind: 'close' };
      return {
        kind: 'confirm',
        tone: 'danger',
        dialog: {
          title: t('terminal.closeDialog.title', { title }),
          detail: t('terminal.closeDialog.detail'),
          actionLabel: t('terminal.closeDialog.confirm'),
        },
      };
    },
    async close({ item, project }) {
      const session = sessions.get(item.id);
      // A failure here is passed on, so `true` is returned only once the ending has succeeded.
      await (session ? session.end() : endUnseenExecution(desktop, project, item.id));
      return true;
    },
  };
}
