import { mkdir, readFile, readlink, realpath } from 'node:fs/promises';
import path from 'node:path';
import { allowMissing } from '#local-api/files/allow-missing.ts';
import { replaceFile } from '#local-api/files/replace-file.ts';
import { parseFields, type Fields } from '#shared/fields.ts';
import { writeJsonInFormOf } from '#shared/files/text-form.ts';

/** The configuration of another program. It belongs to the user, who may have it under version control. */
export interface HookConfigFile {
  /** Where it really is: in many homes this is a link. */
  readonly filePath: string;
  /** Null when there is none yet. */
  readonly source: string | null;
  /** Null when the file is damaged, or of another kind. */
  readonly config: Fields | null;
}

export async function readHookConfigFile(namedPath: string): Promise<HookConfigFile> {
  const filePath = await followLinks(namedPath);
  const source = await readFile(filePath, 'utf8').catch(allowMissing);
  return { filePath, source, config: source === null ? {} : parseFields(source) };
}

/** Fails when somebody else has changed the file since it was read. It looks as before, but for what has changed. */
export async function writeHookConfigFile(
  { filePath, source }: HookConfigFile,
  config: Fields,
): Promise<void> {
  const text = writeJsonInFormOf(source ?? '', `${JSON.stringify(config, null, 2)}\n`);
  await mkdir(path.dirname(filePath), { recursive: true, mode: 0o700 });
  await replaceFile(filePath, Buffer.from(text), 0o600, {
    async beforeReplacing() {
      const present = await readFile(filePath, 'utf8').catch(allowMissing);
      if (present !== source) throw new Error('AGENT_ACTIVITY_CONFIG_CHANGED');
    },
  });
}

/** Also to a file that does not exist yet. */
async function followLinks(filePath: string): Promise<string> {
  const found = await realpath(filePath).catch(allowMissing);
  if (found !== null) return found;
  const target = await readlink(filePath).catch(() => null);
  return target === null ? filePath : followLinks(path.resolve(path.dirname(filePath), target));
}
