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
const STAGED = /[/\\]agent-runtime[/\\]attachments[/\\]\d+-[\da-f-]{36}[/\\][\da-f-]{36}[/\\]([^/\\]+)$/u;

export function restorePrompt(event: AgentEvent, workspaceRoot: string): AgentEvent {
  if (event.type !== 'turn.started' && event.type !== 'user.message') return event;
  const { text, references = [] } = event.payload;
  if (text === undefined) return event;
  const restored = restoreMentions(text, references, workspaceRoot);
  return { ...event, payload: { ...event.payload, ...restored } };
}

interface Mention {
  readonly index: number;
  /** What stands there now. */
  readonly words: string;
  readonly reference: AgentReferenceDisplay;
}

function restoreMentions(
  given: string,
  beside: readonly AgentReferenceDisplay[],
  workspaceRoot: string,
): ToldPrompt {
  const quoted = [...given.matchAll(QUOTED)].flatMap(({ 0: words, index }, order): Mention[] => {
    const file = describeFile(words, workspaceRoot);
    return file ? [{ index, words, reference: { id: `restored-${order + 1}`, ...file } }] : [];
  });
  const named = beside.flatMap((reference) => findMention(given, reference));
  const room = agentContractLimits.maxReferenceCount - beside.length;
  const references = [...beside, ...quoted.slice(0, room).map(({ reference }) => reference)];
  const promptMentions: AgentPromptReferenceMention[] = [];
  let text = '';
  let end = 0;
  for (const { index, words, reference } of [...quoted, ...named].toSorted((a, b) => a.index - b.index)) {
    if (index < end || !references.includes(reference)) continue;
    text += given.slice(end, index);
    const start = text.length;
    text += words.startsWith('@') ? words : mentionOf(reference);
    promptMentions.push({ referenceId: reference.id, start, end: text.length });
    end = index + words.length;
  }
  return { text: text + given.slice(end), references, promptMentions };
}

/** Such as "@docs/plan.md", of a file of which the agent says only its name. */
function findMention(text: string, reference: AgentReferenceDisplay): readonly Mention[] {
  const { displayName: name } = reference;
  const nameAt = text.indexOf(name);
  const index = nameAt < 0 ? -1 : text.lastIndexOf('@', nameAt);
  const isMention = index >= 0 && /^@(?:\S*\/)?$/u.test(text.slice(index, nameAt));
  return isMention ? [{ index, words: text.slice(index, nameAt + name.length), reference }] : [];
}

function mentionOf({ relativePath, displayName }: AgentReferenceDisplay): string {
  return `@${relativePath ?? displayName}`;
}

/** Null for what is no path of the project and of no attachment. */
function describeFile(quoted: string, workspaceRoot: string): Omit<AgentReferenceDisplay, 'id'> | null {
  const file = parseText(quoted);
  if (!path.isAbsolute(file)) return null;
  const attached = STAGED.exec(file)?.[1];
  if (attached !== undefined) return { kind: 'attachment', displayName: agentReferenceDisplayName(attached) };
  const relativePath = normalizeAgentWorkspaceRelativePath(path.relative(workspaceRoot, file));
  if (relativePath === null || relativePath === '.') return null;
  return {
    kind: 'workspace-file',
    displayName: agentReferenceDisplayName(path.basename(file)),
    relativePath,
  };
}

function parseText(quoted: string): string {
  try {
    return String(JSON.parse(quoted));
  } catch {
    return '';
  }
}
