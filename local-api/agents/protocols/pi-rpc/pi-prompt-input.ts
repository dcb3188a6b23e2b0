import { constants } from 'node:fs';
import { open } from 'node:fs/promises';
import { AGENT_REFERENCE_ERROR_CODES, AgentReferenceError } from '../reference-error.ts';
import type { AgentPreparedReference } from '../../runtimes/runtime-port.ts';
import { wrapPrompt, type ProjectInstructions } from '../../security/prompt-wrapping.ts';

/* Pi takes pictures as they are; every other file it reads itself, under the path that the prompt names. */

export const PI_NATIVE_IMAGE_MIME_TYPES: readonly string[] = [
  'image/png',
  'image/jpeg',
  'image/gif',
  'image/webp',
];
export const PI_NATIVE_IMAGE_MAX_BYTES = 5 * 1024 * 1024;

interface PiImage {
  readonly type: 'image';
  /** In base64. */
  readonly data: string;
  readonly mimeType: string;
}

interface PiTurnInput {
  readonly message: string;
  readonly images?: readonly PiImage[];
}

export async function buildPiTurnInput(
  prompt: string,
  references: readonly AgentPreparedReference[],
  instructions: ProjectInstructions | null = null,
): Promise<PiTurnInput> {
  const distinct = [...new Map(references.map((reference) => [reference.path, reference])).values()];
  const isImage = ({ mime }: AgentPreparedReference) => PI_NATIVE_IMAGE_MIME_TYPES.includes(mime);
  const images: PiImage[] = [];
  let left = PI_NATIVE_IMAGE_MAX_BYTES;
  for (const { path, mime } of distinct.filter(isImage)) {
    const bytes = await readImage(path, left);
    left -= bytes.length;
    images.push({ type: 'image', data: bytes.toString('base64'), mimeType: mime });
  }
  const paths = distinct
    .filter((reference) => !isImage(reference) && !prompt.includes(JSON.stringify(reference.path)))
    .map(({ path }) => path);
  const message = wrapPrompt(prompt, { instructions, paths });
  return images.length > 0 ? { message, images } : { message };
}

async function readImage(path: string, left: number): Promise<Buffer> {
  let isTooLarge = false;
  try {
    await using file = await open(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
    const details = await file.stat();
    isTooLarge = details.size > left;
    if (details.isFile() && !isTooLarge) return await file.readFile();
  } catch (error) {
    const message = 'The Pi RPC runtime could not read the image attachment.';
    throw new AgentReferenceError(AGENT_REFERENCE_ERROR_CODES.materializationFailed, message, {
      cause: error,
    });
  }
  throw isTooLarge
    ? new AgentReferenceError(
        AGENT_REFERENCE_ERROR_CODES.limitExceeded,
        'Pictures for this Agent may have 5 MB together.',
      )
    : new AgentReferenceError(
        AGENT_REFERENCE_ERROR_CODES.materializationFailed,
        'The Pi RPC runtime could not safely materialize the image attachment.',
      );
}
