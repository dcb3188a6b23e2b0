/*
 * Turns the quoted absolute paths in a returned prompt back into "@" mentions and lists a
 * reference for each one restored. Candidates come from two sources: quoted strings that placeOf
 * recognises, and names of references that came beside the text. Both are merged in order of
 * position, and one pass rebuilds the text while noting where each mention lands.
 */
import path from 'node:path';
import { agentContractLimits } from '#shared/agents/contract/constants.ts';
import {
  agentReferenceDisplayName,
  normalizeAgentWorkspaceRelativePath,
} from '#shared/agents/contract/reference-identity.ts';
import type {
  AgentPromptReferenceMention,
  AgentReferenceDisplay,
} from '#shared/agents/contract/references.ts';
import type { AgentEvent, ToldPrompt } from '../agent-events/agent-event.ts';

/*
 * An agent keeps a prompt as it got it, with paths in the place of what the user had mentioned. People read their own words
 * again.
 */

const QUOTED = /"(?:[^"\\]|\\.)+"/gu;
/**
 * Both kinds of slash are accepted; the one group captures the file name at the end.
 */
const STAGED = /[/\\]agent-runtime[/\\]attachments[/\\]\d+-[\da-f-]{36}[/\\][\da-f-]{36}[/\\]([^/\\]+)$/u;

export function restorePrompt(event: AgentEvent, workspaceRoot: string): AgentEvent {
  if (event.type !== 'turn.started' && event.type !== 'user.message') return event;
  const { text, references = [] } = event.payload;
  // Without text there is nothing to search, so the event goes back unchanged.
  if (text === undefined) return event;
  const restored = restoreMentions(text, references, workspaceRoot);
  return { ...event, payload: { ...event.payload, ...restored } };
}

interface Mention {
  readonly index: number;
  /** What stands there now. */
  readonly words: string;
  /** What the user has read there. */
  readonly name: string;
  /**
   * The same object that is put in the list of references, as the rebuilding pass looks it up by
   * identity.
   */
  readonly reference: AgentReferenceDisplay;
}

function restoreMentions(
  given: string,
  beside: readonly AgentReferenceDisplay[],
  workspaceRoot: string,
): ToldPrompt {
  // The id counts all quoted strings, also those that are no path, so numbers can be skipped: in
  // 'Say "Hello" in "/p/a.md"' the file gets "restored-2".
  const quoted = [...given.matchAll(QUOTED)].flatMap(({ 0: words, index }, order): Mention[] => {
    const place = placeOf(words, workspaceRoot);
    return place
      ? [{ index, words, name: place.name, reference: { id: `restored-${order + 1}`, ...place.file } }]
      : [];
  });
  const named = beside.flatMap((reference) => findMention(given, reference));
  // References that came along count first against the limit; quoted paths share what is left.
  const room = agentContractLimits.maxReferenceCount - beside.length;
  const references = [...beside, ...quoted.slice(0, room).map(({ reference }) => reference)];
  const promptMentions: AgentPromptReferenceMention[] = [];
  let text = '';
  let end = 0;
  for (const mention of [...quoted, ...named].toSorted((one, other) => one.index - other.index)) {
    const { index, words, name, reference } = mention;
    // Skips a mention that overlaps one already replaced, and a quoted path that found no room;
    // its words then stay as they are.
    if (index < end || !references.includes(reference)) continue;
    text += given.slice(end, index);
    // Offsets count in the new text: 'Read "/p/docs/plan.md"' gives start 5 and end 18, while
    // reading goes on at 22 in the old.
    const start = text.length;
    text += name;
    promptMentions.push({ referenceId: reference.id, start, end: text.length });
    end = index + words.length;
  }
  return { text: text + given.slice(end), references, promptMentions };
}

/** Such as "@docs/plan.md", of a file of which the agent says only its name. */
function findMention(text: string, reference: AgentReferenceDisplay): readonly Mention[] {
  const { displayName } = reference;
  const nameAt = text.indexOf(displayName);
  const index = nameAt < 0 ? -1 : text.lastIndexOf('@', nameAt);
  // Between "@" and the name only a folder path without blanks may stand, so an unrelated "@"
  // earlier in the text does not match.
  if (index < 0 || !/^@(?:\S*\/)?$/u.test(text.slice(index, nameAt))) return [];
  const words = text.slice(index, nameAt + displayName.length);
  return [{ index, words, name: words, reference }];
}

interface Place {
  readonly name: string;
  readonly file: Omit<AgentReferenceDisplay, 'id'>;
}

/** Within the project, or an attachment; null for any other words. */
function placeOf(quoted: string, workspaceRoot: string): Place | null {
  const file = parseText(quoted);
  if (!path.isAbsolute(file)) return null;
  // Tested before the workspace, so a staged file counts as an attachment even if it lies inside
  // the project.
  const attached = STAGED.exec(file)?.[1];
  if (attached !== undefined) {
    const displayName = agentReferenceDisplayName(attached);
    return { name: `@${displayName}`, file: { kind: 'attachment', displayName } };
  }
  const relativePath = normalizeAgentWorkspaceRelativePath(path.relative(workspaceRoot, file));
  if (relativePath === null || relativePath === '.') return null;
  const displayName = agentReferenceDisplayName(path.basename(relativePath));
  return { name: `@${relativePath}`, file: { kind: 'workspace-file', displayName, relativePath } };
}

/**
 * Reading the quotes as JSON undoes escapes, such as doubled backslashes in a path.
 */
function parseText(quoted: string): string {
  try {
    return String(JSON.parse(quoted));
  } catch {
    return '';
  }
}
