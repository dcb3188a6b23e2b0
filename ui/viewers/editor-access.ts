import type { EditorViewerMatch, PresetViewerContribution } from './viewer-contract.ts';

export type EditorAccessReadOnlyReason =
  | 'viewer-capability'
  | 'format-policy'
  | 'source-unavailable'
  | 'persistence-unavailable'
  | 'viewer-policy';

export type EditorAccessDecision =
  | { readonly kind: 'editable' }
  | { readonly kind: 'read-only'; readonly reason: EditorAccessReadOnlyReason };

export interface ResolveEditorAccessInput extends EditorViewerMatch {
  readonly viewer: Pick<PresetViewerContribution, 'capability' | 'isEditable'>;
  readonly content: string;
  readonly persistenceAvailable: boolean;
}

/** Whether the user may change the document. Viewers get the answer and never decide it. */
export function resolveEditorAccess({
  viewer,
  persistenceAvailable,
  ...match
}: ResolveEditorAccessInput): EditorAccessDecision {
  const { document, format } = match;
  const readOnly = (reason: EditorAccessReadOnlyReason) => ({ kind: 'read-only', reason }) as const;
  if (viewer.capability !== 'edit') return readOnly('viewer-capability');
  if (!format.editable) return readOnly('format-policy');
  // Without a version the text may be only a part of the file, which a save would then end with it.
  const isWhole = typeof document.content === 'string' && typeof document.version === 'string';
  if (!isWhole) return readOnly('source-unavailable');
  if (!persistenceAvailable) return readOnly('persistence-unavailable');
  return viewer.isEditable?.(match) ? { kind: 'editable' } : readOnly('viewer-policy');
}
