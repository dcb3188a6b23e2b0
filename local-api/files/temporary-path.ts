import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { shortenName } from './shorten-name.ts';

/** Encrypted home folders take no longer name; other file systems take 255 bytes. */
const MAX_TEMPORARY_NAME_BYTES = 143;
const TEMPORARY_NAME = /^\..+\.marrovek-(\d+)-[0-9a-f-]+\.tmp$/i;

/** The same for git. */
export const TEMPORARY_NAME_GLOB = '.*.marrovek-*.tmp';

/** A fresh hidden name in the folder of `targetPath`, where a rename can publish what was prepared under it. */
export function temporaryPathBeside(targetPath: string): string {
  const ending = `.marrovek-${process.pid}-${randomUUID()}.tmp`;
  const name = shortenName(path.basename(targetPath), MAX_TEMPORARY_NAME_BYTES - ending.length - 1);
  return path.join(path.dirname(targetPath), `.${name}${ending}`);
}

/** Whether the name belongs to something half-written, which is no news for anyone who watches the folder. */
export function isTemporaryName(name: string): boolean {
  return TEMPORARY_NAME.test(name);
}

/** The id of the process that has given something this temporary name. */
export function getTemporaryNameOwner(name: string): number {
  return Number(TEMPORARY_NAME.exec(name)?.[1]);
}
