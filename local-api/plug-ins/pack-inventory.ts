import { createHash } from 'node:crypto';
import { readdir } from 'node:fs/promises';
import path from 'node:path';
import { readRegularFile } from '../files/regular-file.ts';

export interface InventoryItem {
  /** Inside the pack, with "/" between the segments. */
  readonly path: string;
  readonly sha256: string;
  readonly sizeBytes: number;
}

/** The same for every language of the system: another order of the same files would give another sum. */
const byPath = new Intl.Collator('en');

export function describePackFile(filePath: string, bytes: Uint8Array): InventoryItem {
  return { path: filePath, sha256: sha256(bytes), sizeBytes: bytes.length };
}

export function sortInventory(inventory: readonly InventoryItem[]): readonly InventoryItem[] {
  return inventory.toSorted((one, other) => byPath.compare(one.path, other.path));
}

/** Stands for all files of a pack, in the order in which they were stored. */
export function hashInventory(inventory: readonly InventoryItem[]): string {
  return sha256(inventory.map((item) => `${item.path}:${item.sizeBytes}:${item.sha256}`).join('\n'));
}

/** The bytes of a file that is still as it was installed; fails for any other. */
export async function readInventoryFile(folder: string, item: InventoryItem): Promise<Uint8Array> {
  const bytes = await readRegularFile(path.join(folder, item.path), item.sizeBytes);
  if (sha256(bytes) === item.sha256) return bytes;
  throw new Error('Package asset hash does not match install inventory.');
}

export async function holdsInventory(folder: string, inventory: readonly InventoryItem[]): Promise<boolean> {
  try {
    const entries = await readdir(folder, { recursive: true, withFileTypes: true });
    if (entries.filter((entry) => !entry.isDirectory()).length !== inventory.length) return false;
    for (const item of inventory) await readInventoryFile(folder, item);
    return true;
  } catch {
    return false;
  }
}

function sha256(bytes: Uint8Array | string): string {
  return createHash('sha256').update(bytes).digest('hex');
}
