/*
 * Turns a prompt and its files into one list of blocks, the text first and then one block for each
 * distinct path, with a picture's data read only for an agent that sees pictures.
 */
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import type { AgentPreparedReference } from '../../runtimes/agent-adapter.ts';
import { wrapPrompt, type PromptAdditions } from '../../security/prompt-wrapping.ts';
import { goesAsPicture, readPicture } from '../prompt-files.ts';

interface PromptOptions extends PromptAdditions {
  readonly seesPictures: boolean;
}

/** A prompt in the protocol's blocks: the words, pictures as they are, and a link for every other file. */
export async function buildAcpPrompt(
  prompt: string,
  references: readonly AgentPreparedReference[],
  { seesPictures, ...additions }: PromptOptions,
): Promise<readonly object[]> {
  // One block for each path: of a, b, a there remain a and b, with a in its first place but as its
  // last reference describes it.
  const distinct = [...new Map(references.map((reference) => [reference.path, reference])).values()];
  // Keeps the order of the references; one picture that cannot be read fails the whole prompt.
  const files = await Promise.all(
    distinct.map(async (reference) =>
      seesPictures && goesAsPicture(reference)
        ? { type: 'image', data: await readPicture(reference), mimeType: reference.mime }
        : linkTo(reference),
    ),
  );
  return [{ type: 'text', text: wrapPrompt(prompt, additions) }, ...files];
}

function linkTo({ path: file, displayName, mime, size }: AgentPreparedReference): object {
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
