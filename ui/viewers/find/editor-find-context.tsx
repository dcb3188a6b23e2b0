import { createContext, useCallback, useContext, useEffect, useState, type ReactNode } from 'react';
import type { EditorFindAdapter, EditorFindCommand } from './editor-find-contract.ts';

type Withdraw = () => void;

/** Given by the find bar around a document. */
export const EditorFindRegistrationContext = createContext<((adapter: EditorFindAdapter) => Withdraw) | null>(
  null,
);
/** Takes the command of the document below. */
export const EditorFindPublisherContext = createContext<((command: EditorFindCommand) => Withdraw) | null>(
  null,
);

export function useRegisterEditorFindAdapter(adapter: EditorFindAdapter | null): void {
  const register = useContext(EditorFindRegistrationContext);
  useEffect(() => (adapter && register ? register(adapter) : undefined), [adapter, register]);
}

interface EditorFindContributionProviderProps {
  /** An inactive provider keeps its command from the providers around it. */
  readonly active?: boolean;
  readonly children: ReactNode;
  readonly onCommandChange?: ((command: EditorFindCommand | null) => void) | undefined;
}

/** Tells what lies around a document that it can be searched. */
export function EditorFindContributionProvider(props: EditorFindContributionProviderProps): ReactNode {
  const { active = true, children, onCommandChange } = props;
  const [command, setCommand] = useState<EditorFindCommand | null>(null);
  const publish = useCallback((next: EditorFindCommand) => {
    setCommand(next);
    return () => setCommand((current) => (current === next ? null : current));
  }, []);
  const publishOutside = useContext(EditorFindPublisherContext);

  useEffect(
    () => (active && command && publishOutside ? publishOutside(command) : undefined),
    [active, command, publishOutside],
  );
  useEffect(() => {
    onCommandChange?.(command);
    return () => onCommandChange?.(null);
  }, [command, onCommandChange]);

  return <EditorFindPublisherContext value={publish}>{children}</EditorFindPublisherContext>;
}
