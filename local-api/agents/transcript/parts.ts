import type { AgentDisplay, AgentPart } from '#shared/agents/contract/display.ts';

/* A display shares with the next one all that has not changed, so that nobody measures, compares or sends it again. */

/** Puts the part in the place of the one with its id, or behind all others. */
export function putPart(display: AgentDisplay, part: AgentPart): AgentDisplay {
  const place = display.parts.findLastIndex(({ id }) => id === part.id);
  const parts = place < 0 ? [...display.parts, part] : display.parts.with(place, part);
  return { ...display, parts };
}

export function changeParts(display: AgentDisplay, change: (part: AgentPart) => AgentPart): AgentDisplay {
  let parts: AgentPart[] | null = null;
  display.parts.forEach((part, index) => {
    const next = change(part);
    if (next !== part) (parts ??= [...display.parts])[index] = next;
  });
  return parts ? { ...display, parts } : display;
}
