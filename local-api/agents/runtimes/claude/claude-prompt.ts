import { readRegularFile } from '../../../files/regular-file.ts';
import { AGENT_REFERENCE_ERROR_CODES, AgentReferenceError } from '../../protocols/reference-error.ts';
import { wrapPrompt } from '../../security/prompt-wrapping.ts';
import type { AgentPreparedReference } from '../runtime-port.ts';

/* Claude takes pictures as they are; every other file it reads itself, under the path that the prompt names. */

export const CLAUDE_IMAGE_MIME_TYPES: readonly string[] = [
  'image/png',
  'image/jpeg',
  'image/gif',
  'image/webp',
];
export const CLAUDE_IMAGE_MAX_BYTES = 5 * 1024 * 1024;

export async function buildClaudePrompt(
  prompt: string,
  references: readonly AgentPreparedReference[],
): Promise<string | readonly object[]> {
  const distinct = [...new Map(references.map((reference) => [reference.path, reference])).values()];
  const isImage = ({ mime }: AgentPreparedReference) => CLAUDE_IMAGE_MIME_TYPES.includes(mime);
  const paths = distinct
    .filter((reference) => !isImage(reference) && !prompt.includes(JSON.stringify(reference.path)))
    .map(({ path }) => path);
  const text = wrapPrompt(prompt, { paths });
  const images = await Promise.all(distinct.filter(isImage).map(readImage));
  return images.length > 0 ? [{ type: 'text', text }, ...images] : text;
}

async function readImage({ path, mime }: AgentPreparedReference): Promise<object> {
  try {
    const bytes = await readRegularFile(path, CLAUDE_IMAGE_MAX_BYTES);
    return { type: 'image', source: { type: 'base64', media_type: mime, data: bytes.toString('base64') } };
  } catch (error) {
    const message = 'Claude Code could not read the staged image attachment.';
    throw new AgentReferenceError(AGENT_REFERENCE_ERROR_CODES.materializationFailed, message, {
      cause: error,
    });
  }
}
