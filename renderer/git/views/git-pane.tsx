import { useEffect, useSyncExternalStore, type ReactNode } from 'react';
import type { GitFeature } from '../git-feature.ts';
import { GitHistorySidebar } from '../history/git-history-sidebar.tsx';
import { GitChangesSidebar } from './git-changes-sidebar.tsx';

interface GitPaneProps {
  readonly git: GitFeature;
  /** Relative to the folder. */
  readonly onOpenFile: (path: string) => void;
  readonly onShowFailure: () => void;
}

/** All of source control beside the documents. */
export function GitPane(props: GitPaneProps): ReactNode {
  const { controller, history } = props.git;
  useEffect(() => controller.lookForCommitsOfOthers(), [controller]);
  const { isOpen } = useSyncExternalStore(history.subscribe, history.getState);
  return isOpen ? <GitHistorySidebar git={props.git} /> : <GitChangesSidebar {...props} />;
}
