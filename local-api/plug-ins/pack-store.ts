import { mkdir, readdir, readFile, rename } from 'node:fs/promises';
import path from 'node:path';
import { fieldsOf, isFields, parseFields } from '#shared/fields.ts';
import { allowMissing } from '../files/allow-missing.ts';
import { writeDurableFile } from '../files/durable-file.ts';
import type { InventoryItem } from './pack-inventory.ts';
import { removeTree } from './sealed-tree.ts';

/** What is kept of an installed pack. */
export interface PackRecord {
  readonly version: string;
  readonly contentHash: string;
  readonly publisher: string;
  readonly signerKeyId: string;
  readonly installedAt: string;
  /** The name of the file that it came from. */
  readonly sourceLabel: string;
  readonly packageSha256: string;
  readonly inventory: readonly InventoryItem[];
  readonly disabledAt?: string;
}

type PackRecords = Readonly<Record<string, PackRecord>>;

/** By their ids. Whoever uses a record checks it first: anybody may have written to the disk. */
export interface PackState {
  /** Grows with every change. */
  readonly sequence: number;
  readonly enabled: PackRecords;
  readonly disabled: PackRecords;
}

export interface ViewerPackStore {
  /** For what is half made. */
  readonly quarantine: string;
  readState(): Promise<PackState>;
  /** Completes when the change would survive a power failure. */
  writeState(enabled: PackRecords, disabled: PackRecords): Promise<void>;
  pluginFolder(pluginId: string): string;
  contentFolder(pluginId: string, pack: Pick<PackRecord, 'version' | 'contentHash'>): string;
}

/**
 * The packs of one user. The state file alone says what is installed: it changes in one step, and only after all files
 * of a pack have reached the disk. Whoever is interrupted leaves the old state or the new one.
 */
export function createViewerPackStore(userDataPath: string): ViewerPackStore {
  const root = path.join(userDataPath, 'viewer-packs');
  const stateFile = path.join(root, 'registry-state.json');
  const quarantine = path.join(root, 'quarantine');
  const packages = path.join(root, 'packages');
  const pluginFolder = (pluginId: string) => path.join(packages, pluginId);
  let state: Promise<PackState> | null = null;

  /** Also removes what earlier runs have left half done: no other instance of the application uses this folder. */
  async function open(): Promise<PackState> {
    const tryToRemove = (place: string) => removeTree(place).catch(() => {}); // the next start tries again
    await tryToRemove(quarantine);
    for (const folder of [root, packages, quarantine]) await mkdir(folder, { recursive: true, mode: 0o700 });
    const text = await readFile(stateFile, 'utf8').catch(allowMissing);
    const stored = parseFields(text);
    const { sequence, enabled, disabled } = fieldsOf(stored);
    const found = {
      sequence: Number(sequence) || 0,
      enabled: recordsOf(enabled),
      disabled: recordsOf(disabled),
    };
    if (stored !== null) {
      const known = new Set([...Object.keys(found.enabled), ...Object.keys(found.disabled)]);
      for (const id of await readdir(packages)) if (!known.has(id)) await tryToRemove(pluginFolder(id));
    } else if (text !== null) {
      console.error('The list of viewer packs can’t be read. It was set aside, and begins empty.');
      await rename(stateFile, `${stateFile}.${Date.now()}.damaged`);
    }
    return found;
  }

  function readState(): Promise<PackState> {
    state ??= open();
    state.catch(() => (state = null)); // the next one tries again
    return state;
  }

  async function writeState(enabled: PackRecords, disabled: PackRecords): Promise<void> {
    const next = { sequence: (await readState()).sequence + 1, enabled, disabled };
    const stored = { schemaVersion: 1, ...next, updatedAt: new Date().toISOString() };
    await writeDurableFile(stateFile, `${JSON.stringify(stored, null, 2)}\n`);
    state = Promise.resolve(next);
  }

  return Object.freeze({
    quarantine,
    readState,
    writeState,
    pluginFolder,
    contentFolder: (
      pluginId: string,
      { version, contentHash }: Pick<PackRecord, 'version' | 'contentHash'>,
    ) => path.join(pluginFolder(pluginId), version, contentHash),
  });
}

function recordsOf(value: unknown): PackRecords {
  return Object.fromEntries(
    Object.entries(fieldsOf(value)).filter(([, pack]) => isFields(pack)),
  ) as PackRecords;
}
