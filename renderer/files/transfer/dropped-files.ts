import type { ResourceTransferBridge, TransferredEntry } from '#shared/files/resource-transfer-bridge.ts';
import type { ReferenceDataTransferSource } from '#ui/explorer/tree/explorer-reference-drag.ts';

type DropIntent = Parameters<ResourceTransferBridge['claimResourceDrop']>[0]['intent'];

/** Dropped files that do not lie in a folder of the window. */
interface LocalEntriesSource {
  readonly kind: 'local-entries';
  readonly entries: readonly (TransferredEntry & { readonly file: File })[];
}

/** Turns dropped files back into entries when the application itself has started the drag. */
export async function claimDroppedFiles(
  desktop: Pick<ResourceTransferBridge, 'claimResourceDrop'>,
  source: ReferenceDataTransferSource,
  intent: DropIntent,
  targetResource?: string,
): Promise<ReferenceDataTransferSource> {
  if (source.kind !== 'files') return source;
  const target = targetResource === undefined ? {} : { targetResource };
  const claimed = await desktop.claimResourceDrop({ files: source.files, intent, ...target });
  if (!claimed) return source;
  return { kind: 'workspace-entries', workspaceId: null, typed: true, entries: claimed.entries };
}

/** Like `claimDroppedFiles`, and gives all other files their paths on this machine, if they have any. */
export async function resolveDroppedFiles(
  desktop: Pick<ResourceTransferBridge, 'claimResourceDrop' | 'inspectResourceDrop'>,
  source: ReferenceDataTransferSource,
  intent: DropIntent,
  targetResource?: string,
): Promise<ReferenceDataTransferSource | LocalEntriesSource> {
  const claimed = await claimDroppedFiles(desktop, source, intent, targetResource);
  if (claimed.kind !== 'files') return claimed;
  const { files } = claimed;
  const inspected = await desktop.inspectResourceDrop({ files }).catch(() => null);
  if (inspected?.entries.length !== files.length) return claimed;
  return {
    kind: 'local-entries',
    entries: inspected.entries.map((entry, index) => ({ ...entry, file: files[index]! })),
  };
}
