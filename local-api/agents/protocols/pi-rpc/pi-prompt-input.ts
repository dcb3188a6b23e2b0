/*
 * Builds the body of a prompt or steer request: pictures are read in parallel and sent along as
 * data, while other references reach Pi as paths inside the wrapped text.
 */
import type { AgentPreparedReference } from '../../runtimes/agent-adapter.ts';
import { wrapPrompt, type ProjectInstructions } from '../../security/prompt-wrapping.ts';
import { readPicture, sortFiles } from '../prompt-files.ts';

export async function buildPiTurnInput(
  prompt: string,
  references: readonly AgentPreparedReference[],
  instructions: ProjectInstructions | null = null,
): Promise<object> {
  const { pictures, paths } = sortFiles(prompt, references);
  const images = await Promise.all(
    pictures.map(async (picture) => ({
      type: 'image',
      data: await readPicture(picture),
      mimeType: picture.mime,
    })),
  );
  // Without pictures the "images" key is left out altogether.
  return { message: wrapPrompt(prompt, { instructions, paths }), ...(images.length > 0 && { images }) };
}
