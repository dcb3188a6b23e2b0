import type { PresetViewerContribution } from './preset-viewer.ts';
import type { EditorViewerMatch } from './viewer-contract.ts';

type EditorAccessReadOnlyReason =
  | 'viewer-capability'
  | 'format-policy'
  | 'source-unavailable'
  | 'persistence-unavailable';

export type EditorAccessDecision =
  | { readonly kind: 'editable' }
  | { readonly kind: 'read-only'; readonly reason: EditorAccessReadOnlyReason };

/** Whether the user may change the document. Viewers get the answer and never decide it. */
export function resolveEditorAccess({
  viewer,
  document,
  format,
  persistenceAvailable,
}: Pick<EditorViewerMatch, 'document' | 'format'> & {
  readonly viewer: Pick<PresetViewerContribution, 'capability'>;
  readonly persistenceAvailable: boolean;
}): EditorAccessDecision {
  const readOnly = (reason: EditorAccessReadOnlyReason) => ({ kind: 'read-only', reason }) as const;
  if (viewer.capability !== 'edit') return readOnly('viewer-capability');
  if (!format.editable) return readOnly('format-policy');
  // Without a version the text may be only a part of the file, which a save would then end with it.
  const isWhole = typeof document.content === 'string' && typeof document.version === 'string';
  if (!isWhole) return readOnly('source-unavailable');
  return persistenceAvailable ? { kind: 'editable' } : readOnly('persistence-unavailable');
}
