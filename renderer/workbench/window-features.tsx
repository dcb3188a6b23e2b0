/*
 * Runs the hooks that add features to the window and returns their results as one list, without
 * the nulls.
 */
import { useWorkbenchTools } from './use-workbench-tools.tsx';
import { useCloudWorkspace } from '../cloud/use-cloud-workspace.tsx';
import { useFeedback } from '../feedback/use-feedback.tsx';
import { useAutoCommit } from '../git/auto-commit/use-auto-commit.tsx';
import { useGit } from '../git/use-git.tsx';
import { useViewerPacks } from '../plug-ins/use-viewer-packs.tsx';
import { useTelemetry } from '../telemetry/use-telemetry.tsx';
import { useUpdates } from '../updates/use-updates.tsx';
import type { WindowContext, WindowFeature } from '../window/window-feature.ts';

/** Features join the window here. What they add stands in this order. */
export function useWindowFeatures(context: WindowContext): readonly WindowFeature[] {
  // Runs ahead of the list, although git stands second in it, because the cloud workspace needs
  // its repository.
  const git = useGit(context);
  // The nulls are dropped only after all hooks have run, so React meets the same hooks in each
  // render.
  return [
    useUpdates(context),
    git,
    useCloudWorkspace(context, git?.repository ?? null),
    useTelemetry(context),
    useAutoCommit(context),
    useWorkbenchTools(context),
    useViewerPacks(),
    useFeedback(context),
  ].filter((feature) => feature !== null);
}
