/*
 * Switches between the history and the list of changes, depending on the open flag in the history
 * store. It also remembers that the history was shown, which the list of changes is told when it
 * takes over.
 */
import { useEffect, useState, type ReactNode } from 'react';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import type { GitFeature } from '../git-feature.ts';
import { GitHistorySidebar } from '../history/git-history-sidebar.tsx';
import { GitChangesSidebar } from './git-changes-sidebar.tsx';

interface GitPaneProps {
  readonly git: GitFeature;
  /** Relative to the folder. */
  readonly onOpenFile: (path: string) => void;
  readonly onShowFailure: () => void;
  /** In the system's browser. */
  readonly onOpenAddress: (address: string) => void;
}

/** All of source control beside the documents. */
export function GitPane(props: GitPaneProps): ReactNode {
  const { controller, history } = props.git;
  // The arrow passes on what the call returns, and React runs a returned function as cleanup when
  // the controller changes or the pane unmounts.
  useEffect(() => controller.lookForCommitsOfOthers(true), [controller]);
  const { isOpen } = useStoreState(history);
  const [wasInHistory, setWasInHistory] = useState(isOpen);
  // Set while rendering, so the flag is already true when the history closes. It is not reset
  // while the pane stays mounted.
  if (isOpen && !wasInHistory) setWasInHistory(true);
  return isOpen ? (
    <GitHistorySidebar git={props.git} />
  ) : (
    <GitChangesSidebar {...props} comesFromHistory={wasInHistory} />
  );
}
