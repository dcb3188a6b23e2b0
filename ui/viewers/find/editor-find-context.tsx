import { createContext, useCallback, useContext, useEffect, useMemo, useState, type ReactNode } from 'react';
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
const EditorFindCommandContext = createContext<EditorFindCommand | null>(null);

export function useRegisterEditorFindAdapter(adapter: EditorFindAdapter | null): void {
  const register = useContext(EditorFindRegistrationContext);
  useEffect(() => (adapter && register ? register(adapter) : undefined), [adapter, register]);
}

/**
 * The command of the document inside the nearest provider; null while it cannot be searched.
 *
 * @public for viewers with a search of their own
 */
export function useEditorFindCommand(): EditorFindCommand | null {
  return useContext(EditorFindCommandContext);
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
  const publisher = useMemo(() => publish, [publish]);

  useEffect(
    () => (active && command && publishOutside ? publishOutside(command) : undefined),
    [active, command, publishOutside],
  );
  useEffect(() => {
    onCommandChange?.(command);
    return () => onCommandChange?.(null);
  }, [command, onCommandChange]);

  return (
    <EditorFindPublisherContext value={publisher}>
      <EditorFindCommandContext value={command}>{children}</EditorFindCommandContext>
    </EditorFindPublisherContext>
  );
}
