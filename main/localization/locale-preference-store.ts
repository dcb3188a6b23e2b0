import { readFile } from 'node:fs/promises';
import { allowMissing } from '#local-api/files/allow-missing.ts';
import type { AppLanguagePreference } from '#shared/localization-contract.ts';
import { writeDurableFile } from '#local-api/files/durable-file.ts';

/** The user's choice of a language, in a file of its own. */
export interface LocalePreferenceStore {
  /** Whatever the file names, or "system" when it names nothing. Fails when there is a file that cannot be read. */
  read(): Promise<unknown>;
  write(language: AppLanguagePreference): Promise<void>;
}

export function createLocalePreferenceStore(filePath: string): LocalePreferenceStore {
  async function read(): Promise<unknown> {
    const text = await readFile(filePath, 'utf8').catch(allowMissing);
    if (text === null) return 'system';
    const record = JSON.parse(text) as { version?: unknown; language?: unknown } | null;
    return record?.version === 1 ? record.language : 'system';
  }

  async function write(language: AppLanguagePreference): Promise<void> {
    await writeDurableFile(filePath, `${JSON.stringify({ version: 1, language }, null, 2)}\n`);
  }

  return Object.freeze({ read, write });
}
