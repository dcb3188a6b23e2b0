import type { AgentCommand } from '#shared/agents/contract/runtime.ts';
import { readPicture, sortFiles } from '../../protocols/prompt-files.ts';
import { wrapPrompt, type ProjectInstructions } from '../../security/prompt-wrapping.ts';
import type { AgentPreparedReference } from '../agent-adapter.ts';

export async function buildClaudePrompt(
  prompt: string,
  references: readonly AgentPreparedReference[],
  instructions: ProjectInstructions | null,
  commands: readonly AgentCommand[],
): Promise<string | readonly object[]> {
  const { pictures, paths } = sortFiles(prompt, references);
  const [, clearing] = /^\s*\/(new|reset)[ \t]+\S/u.exec(prompt) ?? [];
  // It would clear the conversation, whatever follows, unless the user has a command of that name.
  const isText = clearing !== undefined && commands.every(({ name }) => name !== clearing);
  const text = wrapPrompt(prompt, { paths, isText });
  // Behind each "@" of the last text, Claude Code reads a file without a question. The project must name none there.
  const told = instructions ? [{ type: 'text', text: wrapPrompt('', { instructions }).trimEnd() }] : [];
  const images = await Promise.all(
    pictures.map(async (picture) => {
      const source = { type: 'base64', media_type: picture.mime, data: await readPicture(picture) };
      return { type: 'image', source };
    }),
  );
  return told.length + images.length > 0 ? [...told, { type: 'text', text }, ...images] : text;
}
