import { createContext, use, useLayoutEffect, type ReactNode } from 'react';
import { retainTextSelectionAppearance } from './text-selection-appearance.ts';

const EditorAppearanceRevisionContext = createContext('default');

interface EditorAppearanceProviderProps {
  /** Means nothing by itself: another one says that what is below may look different and should measure again. */
  readonly revision: string;
  readonly children: ReactNode;
}

export function EditorAppearanceProvider({ revision, children }: EditorAppearanceProviderProps): ReactNode {
  useLayoutEffect(() => retainTextSelectionAppearance(document), []);
  return <EditorAppearanceRevisionContext value={revision}>{children}</EditorAppearanceRevisionContext>;
}

export function useEditorAppearanceRevision(): string {
  return use(EditorAppearanceRevisionContext);
}
