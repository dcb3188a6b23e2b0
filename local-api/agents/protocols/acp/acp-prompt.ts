import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { readRegularFile } from '../../../files/regular-file.ts';
import { AGENT_REFERENCE_ERROR_CODES, AgentReferenceError } from '../reference-error.ts';
import type { AgentPreparedReference } from '../../runtimes/runtime-port.ts';
import { wrapPrompt, type ProjectInstructions } from '../../security/prompt-wrapping.ts';

/* A prompt in the protocol's blocks: the words, pictures as they are, and a link for every other file. */

export const ACP_IMAGE_MIME_TYPES: readonly string[] = ['image/png', 'image/jpeg', 'image/gif', 'image/webp'];
export const ACP_IMAGE_MAX_BYTES = 5 * 1024 * 1024;

export async function buildAcpPrompt(
  prompt: string,
  references: readonly AgentPreparedReference[],
  {
    instructions,
    acceptsImages,
  }: { readonly instructions: ProjectInstructions | null; readonly acceptsImages: boolean },
): Promise<readonly object[]> {
  const distinct = [...new Map(references.map((reference) => [reference.path, reference])).values()];
  const files = await Promise.all(
    distinct.map((reference) =>
      acceptsImages && ACP_IMAGE_MIME_TYPES.includes(reference.mime)
        ? readImage(reference)
        : linkTo(reference),
    ),
  );
  return [{ type: 'text', text: wrapPrompt(prompt, { instructions }) }, ...files];
}

async function readImage({ path: file, mime }: AgentPreparedReference): Promise<object> {
  try {
    const bytes = await readRegularFile(file, ACP_IMAGE_MAX_BYTES);
    return { type: 'image', data: bytes.toString('base64'), mimeType: mime };
  } catch (error) {
    const message = 'ACP could not safely materialize the staged image attachment.';
    throw new AgentReferenceError(AGENT_REFERENCE_ERROR_CODES.materializationFailed, message, {
      cause: error,
    });
  }
}

async function linkTo({ path: file, displayName, mime, size }: AgentPreparedReference): Promise<object> {
  const name = displayName.slice(0, 300) || path.basename(file);
  return {
    type: 'resource_link',
    uri: pathToFileURL(file).href,
    name,
    title: name,
    ...(mime !== '' && { mimeType: mime.slice(0, 160) }),
    ...(size > 0 && { size }),
  };
}
