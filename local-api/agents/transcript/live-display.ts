import {
  EMPTY_AGENT_DISPLAY,
  type AgentDisplay,
  type AgentHistoryGap,
} from '#shared/agents/contract/display.ts';
import { createAgentDisplayPatch, type AgentDisplayPatch } from '#shared/agents/contract/display-patch.ts';
import { loseAgent } from '#shared/agents/lose-agent.ts';
import type { Unsubscribe } from '#shared/unsubscribe.ts';
import type { AgentEvent } from '../agent-events/agent-event.ts';
import { cleanEvent } from '../agent-events/clean-event.ts';
import { applyAgentEvent } from './apply-event.ts';
import { sealAnswers } from './answers.ts';
import { createDisplayWindow } from './display-window.ts';

/*
 * What one live conversation shows. Each change is worked out without waiting for anything and makes the next revision,
 * or fails and changes nothing.
 */

export interface AgentDisplayChange {
  readonly revision: number;
  /** From the revision before. */
  readonly patch: AgentDisplayPatch;
}

const STEPS_BETWEEN_CUTS = 500;

export type LiveDisplay = ReturnType<typeof createLiveDisplay>;

export function createLiveDisplay() {
  const listeners = new Set<(change: AgentDisplayChange) => void>();
  const keepSmall = createDisplayWindow();
  let display = EMPTY_AGENT_DISPLAY;
  let revision = 0;

  function change(step: (display: AgentDisplay) => AgentDisplay): void {
    const next = keepSmall(step(display));
    const patch = createAgentDisplayPatch(display, next);
    display = next;
    revision += 1;
    for (const listener of listeners) listener({ revision, patch });
  }

  return Object.freeze({
    get: () => display,
    revision: () => revision,
    change,
    apply: (event: AgentEvent) =>
      change((before) => applyAgentEvent(before, { ...place(event, before), atMs: Date.now() })),
    /** What was said before. Nothing of it is under way. */
    applyHistory: (events: readonly AgentEvent[], historyGap: AgentHistoryGap | null) =>
      change((before) => {
        const told = events.reduce((shown, event, index) => {
          const next = applyAgentEvent(shown, place(event, shown));
          // What would go in the end costs each step until then.
          return index % STEPS_BETWEEN_CUTS === 0 ? keepSmall(next) : next;
        }, before);
        return { ...loseAgent(sealAnswers(told)), hasExited: false, historyGap };
      }),
    subscribe(listener: (change: AgentDisplayChange) => void): Unsubscribe {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  });
}

/** Some agents do not say to which turn something belongs: it is the one that runs. */
function place(event: AgentEvent, { runningTurnId }: AgentDisplay): AgentEvent {
  const cleaned = cleanEvent(event);
  return event.type === 'turn.started' || event.turnId ? cleaned : { ...cleaned, turnId: runningTurnId };
}
