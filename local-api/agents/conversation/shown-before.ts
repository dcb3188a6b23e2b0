import { randomUUID } from 'node:crypto';
import type { AgentDisplay, AgentPart } from '#shared/agents/contract/display.ts';
import { cleanEvent } from '../agent-events/clean-event.ts';
import { eventsOfTurn, turnOutcomeOf, type AgentEvent, type TellEvent } from '../agent-events/agent-event.ts';

/*
 * An agent that dies has not always stored its last words, and some agents tell nothing of what they remember. But the
 * user has read it, and perhaps waited long for it. So what was shown comes back with the agent, below all that it tells.
 */

/** A prompt, and what was shown below it. */
type Section = readonly AgentPart[];

/** What the agent was at and has forgotten is left out: its prompt goes back to where it was written. */
export function addShownBefore(history: readonly AgentEvent[], shown: AgentDisplay): readonly AgentEvent[] {
  const sections = splitSections(markUnfinished(shown));
  const [beginning = [], ...told] = splitHistory(history);
  const prompts = told.map(([first]) => promptOf(first!)!);
  const last = findLastTold(prompts, sections.map(readPrompt));
  if (told.length > 0 && last < 0) return history; // the user has gone on with it elsewhere
  const known = told.map((section, index) => {
    const same = sections[last + 1 - told.length + index];
    return same && readPrompt(same) === prompts[index] ? addLastWords(section, same) : section;
  });
  const isForgotten = (part: AgentPart) =>
    told.length > 0 && shown.turn?.outcome === null && part.turnId === shown.turn.id;
  const untold = sections
    .slice(last + 1)
    .filter((section) => section.some(isReply) && !section.some(isForgotten));
  const doubt = { kind: 'warning', problem: 'forgotten', message: '' } as const;
  return [
    ...beginning,
    ...known.flat(),
    ...untold.flatMap(tellSection),
    ...(untold.length > 0 ? [{ type: 'notice', payload: doubt } as const] : []),
  ];
}

function isReply(part: AgentPart): boolean {
  return part.kind === 'assistant' || ('output' in part && !part.problem);
}

/** The agent has died in the middle of a sentence. */
function markUnfinished({ parts, turn }: AgentDisplay): readonly AgentPart[] {
  const place = parts.findLastIndex(isReply);
  const answer = parts[place];
  const isCut = answer?.kind === 'assistant' && answer.turnId === turn?.id && turn.outcome === null;
  return isCut ? parts.with(place, { ...answer, truncated: true }) : parts;
}

function splitSections(parts: readonly AgentPart[]): readonly Section[] {
  const sections: AgentPart[][] = [];
  for (const part of parts) {
    if (part.kind === 'user' && part.turnId === null) continue; // no agent has taken it
    if (part.kind === 'user' || sections.length === 0) sections.push([]);
    sections.at(-1)!.push(part);
  }
  return sections;
}

function readPrompt([first]: Section): string {
  return first?.kind === 'user' ? first.text.trim() : '';
}

/** Each but the first begins with a prompt. */
function splitHistory(history: readonly AgentEvent[]): readonly (readonly AgentEvent[])[] {
  const sections: AgentEvent[][] = [[]];
  for (const event of history) {
    if (promptOf(event) !== null) sections.push([]);
    sections.at(-1)!.push(event);
  }
  return sections;
}

function promptOf({ type, payload }: AgentEvent): string | null {
  const isPrompt = (type === 'turn.started' || type === 'user.message') && 'text' in payload;
  return isPrompt ? (payload.text ?? '').trim() : null;
}

/** Where the last of the prompts that the agent tells was shown. As a rule it tells them all from the first one. */
function findLastTold(told: readonly string[], shown: readonly string[]): number {
  if (told.every((prompt, index) => prompt === shown[index])) return told.length - 1;
  let best = { place: -1, length: 1 };
  for (const place of shown.keys()) {
    let length = 0; // some are the same: then those before them decide
    while (length < Math.min(told.length, place + 1) && told.at(-1 - length) === shown[place - length]) {
      length += 1;
    }
    if (length >= best.length) best = { place, length };
  }
  return best.place;
}

/** What followed the last thing that the agent tells: some forget an answer that was stopped. */
function addLastWords(told: readonly AgentEvent[], shown: Section): readonly AgentEvent[] {
  const last = shown.findLast(isReply);
  if (!last || told.some((event) => isTold(last, event))) return told;
  const events = told.map(cleanEvent); // so was what is shown
  const place = shown.findLastIndex((part) => events.some((event) => isTold(part, event)));
  const tell = eventsOfTurn(told[0]?.turnId ?? null);
  const missing = shown.slice(place + 1).flatMap((part) => tellReply(part, tell));
  const end = turnOutcomeOf(told.at(-1)!) ? told.length - 1 : told.length;
  return told.toSpliced(end, 0, ...missing);
}

/** Also where the agent remembers only the beginning of an answer. */
function isTold(part: AgentPart, { type, payload }: AgentEvent): boolean {
  if (part.kind === 'assistant' && (type === 'assistant.delta' || type === 'assistant.completed')) {
    const [told, known] = [payload.text.trim(), part.text.trim()];
    return told !== '' && known.startsWith(told.slice(0, known.length));
  }
  if (!('output' in part) || type !== 'activity.updated') return false;
  return part.kind === payload.kind && (part.command ?? part.label) === (payload.command ?? payload.label);
}

function tellSection(section: Section): readonly AgentEvent[] {
  const tell = eventsOfTurn(`before:${randomUUID()}`);
  const [first] = section;
  const end = section.find((part) => part.kind === 'turn-end');
  const outcome = end && end.outcome !== 'degraded' ? end.outcome : 'completed';
  return [
    tell('turn.started', first?.kind === 'user' ? first : {}),
    ...section.flatMap((part) => tellReply(part, tell)),
    tell(`turn.${outcome}`, {}),
  ];
}

function tellReply(part: AgentPart, tell: TellEvent): readonly AgentEvent[] {
  if (part.kind === 'assistant') {
    const { id, text, truncated } = part;
    return [tell('assistant.completed', { text, ...(truncated && { truncated: true }) }, id)];
  }
  if (!('output' in part) || part.problem) return [];
  const { id, turnId: _, itemId: __, ...activity } = part;
  if (part.kind !== 'warning' && part.kind !== 'error') return [tell('activity.updated', activity, id)];
  return [tell('notice', { kind: part.kind, message: part.label, detail: part.output })];
}
