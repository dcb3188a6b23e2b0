import { useEffect, useEffectEvent } from 'react';
import type { DataNode } from '#ui/core/data-node.ts';
import type { DataPort } from '#ui/core/data-port.ts';
import type { WorkspaceFolder } from '#ui/core/workbench-workspace.ts';
import type { WorkspaceOpenIntent } from '../projects/window-workspaces.ts';
import { resolveWorkspaceOpenTarget } from './workspace-open-target.ts';

interface WorkspaceOpenIntentOptions {
  readonly intent: WorkspaceOpenIntent | null;
  readonly dataPort: DataPort;
  readonly folders: readonly WorkspaceFolder[];
  /** The stored editors have been restored. */
  readonly editorHydrated: boolean;
  /** Documents are open, or somebody has chosen something: no first document opens over it. */
  readonly isInUse: () => boolean;
  readonly open: (path: string, node: DataNode) => void;
  readonly consume: (intentId: string, error?: unknown) => void;
  readonly revealAgentWorkbench: () => void;
}

/**
 * Opens a first document once a project has been opened. Whoever begins with a project also sees its agents; a window
 * that comes back is as it was left.
 */
export function useWorkspaceOpenIntent(options: WorkspaceOpenIntentOptions): void {
  const { intent, dataPort, folders, editorHydrated } = options;
  const finish = useEffectEvent((opened: WorkspaceOpenIntent, node: DataNode | null) => {
    if (node) options.open(node.path, node);
    options.consume(opened.id);
  });
  const fail = useEffectEvent((opened: WorkspaceOpenIntent, error: unknown) =>
    options.consume(opened.id, error),
  );
  const staysAsItIs = useEffectEvent(
    ({ preferredOpenPath }: WorkspaceOpenIntent) => preferredOpenPath === undefined && options.isInUse(),
  );

  const isNew = intent?.kind === 'opened' || intent?.kind === 'created';
  const reveal = useEffectEvent(() => options.revealAgentWorkbench());
  const newId = isNew ? intent.id : null;
  useEffect(() => {
    if (newId !== null) reveal();
  }, [newId]);

  useEffect(() => {
    if (!intent || !editorHydrated || folders.length === 0) return;
    if (staysAsItIs(intent)) {
      finish(intent, null);
      return;
    }
    let isAbandoned = false;
    resolveWorkspaceOpenTarget(dataPort, folders, intent).then(
      // Whoever has chosen something meanwhile stays there.
      (node) => isAbandoned || finish(intent, staysAsItIs(intent) ? null : node),
      (error: unknown) => isAbandoned || fail(intent, error),
    );
    return () => void (isAbandoned = true);
  }, [intent, dataPort, folders, editorHydrated]);
}
