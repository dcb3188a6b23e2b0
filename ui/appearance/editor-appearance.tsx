/*
 * Passes a revision string down to editors through a context, which answers "default" outside a
 * provider, and holds the document's text selection appearance while the provider is mounted.
 */
import { createContext, use, useLayoutEffect, type ReactNode } from 'react';
import { retainTextSelectionAppearance } from './text-selection-appearance.ts';

const EditorAppearanceRevisionContext = createContext('default');

interface EditorAppearanceProviderProps {
  /** Changes whenever the look changes, so that editors measure their text again. */
  readonly revision: string;
  readonly children: ReactNode;
}

export function EditorAppearanceProvider({ revision, children }: EditorAppearanceProviderProps): ReactNode {
  // Tied to mounting alone; a new revision does not run it again.
  useLayoutEffect(() => retainTextSelectionAppearance(document), []);
  return <EditorAppearanceRevisionContext value={revision}>{children}</EditorAppearanceRevisionContext>;
}

export function useEditorAppearanceRevision(): string {
  return use(EditorAppearanceRevisionContext);
}
