import { createContext, useCallback, useContext, useMemo, useRef, type ReactNode } from 'react';

/*
 * A pane has a menu. The viewer in it can add its own settings there instead of drawing them into the document.
 */

export interface EditorPaneMenuCommand {
  readonly kind: 'command';
  readonly id: string;
  readonly label: string;
  readonly disabled?: boolean;
  readonly run: () => void;
}

export interface EditorPaneMenuToggle {
  readonly kind: 'toggle';
  readonly id: string;
  readonly label: string;
  readonly checked: boolean;
  readonly setChecked: (checked: boolean) => void;
}

export interface EditorPaneMenuSegmentedOption {
  readonly id: string;
  readonly label: string;
  readonly icon: ReactNode;
}

export interface EditorPaneMenuSegmentedControl {
  readonly kind: 'segmented';
  readonly id: string;
  /** Names the whole group. */
  readonly label: string;
  /** The id of the chosen option. */
  readonly value: string;
  readonly options: readonly EditorPaneMenuSegmentedOption[];
  readonly setValue: (optionId: string) => void;
}

export type EditorPaneMenuItem =
  | EditorPaneMenuCommand
  | EditorPaneMenuToggle
  | EditorPaneMenuSegmentedControl;

export interface EditorPaneMenuContribution {
  readonly documentId: string;
  readonly viewItems: readonly EditorPaneMenuItem[];
}

type Publish = (owner: object, contribution: EditorPaneMenuContribution | null) => void;

const PublishContext = createContext<Publish | null>(null);

/** Hears of what the viewer inside adds to the menu; null when that is nothing any more. */
export function EditorPaneMenuContributionProvider({
  children,
  onContributionChange,
}: {
  readonly children: ReactNode;
  readonly onContributionChange: (contribution: EditorPaneMenuContribution | null) => void;
}): ReactNode {
  const currentOwner = useRef<object | null>(null);
  const publish = useCallback<Publish>(
    (owner, contribution) => {
      // Who leaves does not take along what another has published since.
      if (contribution === null && currentOwner.current !== owner) return;
      currentOwner.current = contribution && owner;
      onContributionChange(contribution);
    },
    [onContributionChange],
  );
  return <PublishContext value={publish}>{children}</PublishContext>;
}

/** Null when there is no menu: the viewer then shows its settings itself. Publishing null takes them back. */
export function useEditorPaneMenuContributionPublisher():
  | ((contribution: EditorPaneMenuContribution | null) => void)
  | null {
  const publish = useContext(PublishContext);
  return useMemo(() => {
    const owner = {};
    return publish && ((contribution) => publish(owner, contribution));
  }, [publish]);
}
