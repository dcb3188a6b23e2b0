/*
 * Creates, renames and deletes entries through a `DataPort`. Names are validated before the port
 * is called, so a refused name changes nothing. The optional methods of the port are called with
 * `!`: a caller must offer an action only where the port has its method.
 */
import { failureOf } from '#shared/coded-error.ts';
import type { DataNode } from '../../core/data-node.ts';
import type { DataPort } from '../../core/data-port.ts';
import { joinDataResourcePath } from '../../core/data-resource-path.ts';
import {
  createNewFileContent,
  EntryNameError,
  validateEntryName,
  type EntryKind,
  type NewFileTemplates,
} from '../workspace/entry-names.ts';
import { withoutNestedNodes } from '../tree/explorer-drop-rules.ts';

/** Returns the path of the file or folder to show then. */
export async function createEntry(
  port: DataPort,
  parentPath: string | null,
  kind: EntryKind,
  typedName: string,
  templates: NewFileTemplates,
): Promise<string> {
  const name = validateEntryName(kind, typedName);
  if (kind === 'slides') {
    if (!port.instantiateTemplate) throw new Error('Templates are not available for this workspace.');
    // The template decides what is created, so the path to show comes from its result and is not
    // joined here.
    const made = await port.instantiateTemplate({ templateId: 'slides.default', parentPath, name });
    return made.openPath;
  }
  const path = joinDataResourcePath(parentPath, name);
  if (kind === 'folder') await port.createFolder!(path);
  else await port.createFile!(path, createNewFileContent(kind, templates));
  return path;
}

export async function renameEntry(port: DataPort, { path }: DataNode, typedName: string): Promise<void> {
  await port.renameNode!(path, validateEntryName('folder', typedName)); // a folder name: no extension is added
}

/** Goes on when one entry cannot be deleted. Calls `deleted` for each one that is gone. */
export async function deleteEntries(
  port: DataPort,
  nodes: readonly DataNode[],
  deleted: (path: string) => void,
): Promise<void> {
  const failures: { readonly error: unknown; readonly name: string }[] = [];
  // The counts below refer to this reduced list, not to `nodes`.
  const chosen = withoutNestedNodes(nodes);
  for (const { path, name } of chosen) {
    try {
      await port.deleteNode!(path);
      deleted(path);
    } catch (error) {
      failures.push({ error, name });
    }
  }
  const [first] = failures;
  if (first === undefined) return;
  const deletedCount = chosen.length - failures.length;
  // Nothing was deleted, so the first error says enough and is thrown unchanged.
  if (deletedCount === 0) throw first.error;
  // With three chosen entries and one failure, this reports 2 deleted and 1 failed. Only the first
  // failure is described in detail.
  throw new EntryNameError('delete-partial', {
    deletedCount,
    failedCount: failures.length,
    detail: { ...failureOf(first.error), subject: first.name },
  });
}
