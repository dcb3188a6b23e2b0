import { isPicture } from '#shared/agents/contract/reference-input.ts';
import { readRegularFile } from '../../files/regular-file.ts';
import type { AgentPreparedReference } from '../runtimes/agent-adapter.ts';

/*
 * The files of a prompt. Pictures go as they are, unless they are too large; every other file an agent reads itself, under
 * its path.
 */

/** What the services behind most agents take. */
export const MAX_PICTURE_BYTES = 5 * 1024 * 1024;

export function goesAsPicture(reference: AgentPreparedReference, maxBytes = MAX_PICTURE_BYTES): boolean {
  return isPicture(reference) && reference.size <= maxBytes;
}

export function sortFiles(
  prompt: string,
  references: readonly AgentPreparedReference[],
  maxPictureBytes?: number,
) {
  const distinct = [...new Map(references.map((reference) => [reference.path, reference])).values()];
  const pictures = distinct.filter((reference) => goesAsPicture(reference, maxPictureBytes));
  const others = distinct.filter((reference) => !pictures.includes(reference));
  return {
    pictures,
    /** Of those that the prompt does not name. */
    paths: others.map(({ path }) => path).filter((path) => !prompt.includes(JSON.stringify(path))),
  };
}

/** In Base64. */
export async function readPicture({ path, displayName }: AgentPreparedReference): Promise<string> {
  try {
    return (await readRegularFile(path, MAX_PICTURE_BYTES)).toString('base64');
  } catch (error) {
    throw new Error(`The picture ${displayName} could not be read.`, { cause: error });
  }
}
