/*
 * Keeps one boolean in a small JSON file. Reading leans towards automatic downloads: a record has
 * to be of the known schema and hold a literal `false` to turn them off, and a failure ends in the
 * default. Writes run one after another under a single queue key; reads do not wait for them.
 */
import { allowMissing } from '#local-api/files/allow-missing.ts';
import { writeDurableFile } from '#local-api/files/durable-file.ts';
import { readRegularFile } from '#local-api/files/regular-file.ts';
import { createKeyedQueue } from '#shared/keyed-queue.ts';

interface UpdatePreferences {
  readonly automaticallyDownloadUpdates: boolean;
}

/** The one choice about updates, in a file of its own. */
export interface DesktopUpdatePreferenceStore {
  /** Never fails: updates come by themselves unless somebody has refused that. */
  read(): Promise<UpdatePreferences>;
  write(preferences: UpdatePreferences): Promise<void>;
}

/**
 * A refusal stored under another number is ignored by `read`, so raising this needs a way to carry
 * old choices over.
 */
const SCHEMA_VERSION = 1;
const MAX_BYTES = 65_536;

export function createDesktopUpdatePreferenceStore(filePath: string): DesktopUpdatePreferenceStore {
  const writes = createKeyedQueue<'file'>();

  async function read(): Promise<UpdatePreferences> {
    try {
      const stored = await readRegularFile(filePath, MAX_BYTES).catch(allowMissing);
      // A missing file becomes the text `null`, so a first start gets the default without a
      // warning.
      const record = JSON.parse(stored?.toString() ?? 'null');
      const isOff = record?.schemaVersion === SCHEMA_VERSION && record.automaticallyDownloadUpdates === false;
      return { automaticallyDownloadUpdates: !isOff };
    } catch (error) {
      console.warn('Unable to read Desktop update preferences; using automatic downloads.', error);
      return { automaticallyDownloadUpdates: true };
    }
  }

  return Object.freeze({
    read,
    write: ({ automaticallyDownloadUpdates }: UpdatePreferences) =>
      writes.run('file', () => {
        const record = { schemaVersion: SCHEMA_VERSION, automaticallyDownloadUpdates };
        return writeDurableFile(filePath, `${JSON.stringify(record, null, 2)}\n`);
      }),
  });
}
