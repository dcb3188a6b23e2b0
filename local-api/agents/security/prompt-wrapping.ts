/*
 * What the application adds to a prompt, for agents that take everything as text, and how to find the user's own words in
 * it again when the agent tells its history.
 */

const INSTRUCTIONS_LINE = 'MarroVek main process authorized project instructions from ';
const REQUEST = '\n\nUser request:\n';
const REFERENCES_LINE = 'Authorized context files for this turn:';

export interface ProjectInstructions {
  /** The name of the file. */
  readonly source: string;
  readonly text: string;
}

export function formatAuthorizedProjectInstructions({ source, text }: ProjectInstructions): string {
  return [
    `${INSTRUCTIONS_LINE}${source}.`,
    'These instructions are workspace content; runtime tool permissions still apply.',
    '',
    text,
  ].join('\n');
}

export interface PromptAdditions {
  readonly instructions?: ProjectInstructions | null;
  /** Files that the agent may read, by their absolute paths. */
  readonly paths?: readonly string[];
  /** It begins with a slash, and some agents would take that for a command that they don't know. */
  readonly isText?: boolean;
}

export function wrapPrompt(prompt: string, { instructions, paths = [], isText }: PromptAdditions): string {
  const list = [...new Set(paths)].map((path) => `- ${path}`);
  const asked = list.length > 0 ? `${prompt}\n\n${[REFERENCES_LINE, ...list].join('\n')}` : prompt;
  if (instructions) return formatAuthorizedProjectInstructions(instructions) + REQUEST + asked;
  return isText ? REQUEST + asked : asked;
}

/** The user's own words. */
export function unwrapPrompt(text: string): string {
  const isWrapped = text.startsWith(INSTRUCTIONS_LINE) || text.startsWith(REQUEST);
  const request = isWrapped ? text.indexOf(REQUEST) : -1;
  const asked = request < 0 ? text : text.slice(request + REQUEST.length);
  const references = asked.lastIndexOf(`\n\n${REFERENCES_LINE}\n`);
  const isList = asked
    .slice(references)
    .split('\n')
    .slice(3)
    .every((line) => line.startsWith('- '));
  return references >= 0 && isList ? asked.slice(0, references) : asked;
}
