import { expect, test } from 'vitest';
import { eventsOfTurn, type AgentEvent } from '../agent-events/agent-event.ts';
import { createLiveDisplay } from '../transcript/live-display.ts';
import { addShownBefore } from './shown-before.ts';

/** Turns such as "prompt: answer"; without an answer or with half of one ("…") the agent was still at it. */
function talk(turns: readonly string[], life: string): readonly AgentEvent[] {
  return turns.flatMap((turn, index) => {
    const [text = '', answer] = turn.split(': ');
    const tell = eventsOfTurn(`${life}-${index}`);
    const reply = answer ? [tell('assistant.completed', { text: answer })] : [];
    const end = answer && !answer.endsWith('…') ? [tell('turn.completed', {})] : [];
    return [tell('turn.started', { text }), ...reply, ...end];
  });
}

function show(events: readonly AgentEvent[]) {
  const display = createLiveDisplay();
  display.applyHistory(events, null);
  return display.get();
}

test.each([
  // It tells nothing, though it may remember everything.
  [[], ['One: 1', 'Two: 2'], ['One', '1', 'Two', '2', 'forgotten']],
  [['One: 1'], ['One: 1', 'Two: 2'], ['One', '1', 'Two', '2', 'forgotten']],
  [
    ['One: 1', 'Two'],
    ['One: 1', 'Two: 2'],
    ['One', '1', 'Two', '2'],
  ],
  [
    ['One: 1', 'Yes: 2'],
    ['One: 1', 'Yes: 2', 'Three: 3', 'Yes: 4'],
    ['One', '1', 'Yes', '2', 'Three', '3', 'Yes', '4', 'forgotten'],
  ],
  [[], ['One: 1…'], ['One', '1…', 'forgotten']],
  // It forgets what was stopped.
  [
    ['One', 'Two: 2'],
    ['One: 1…', 'Two: 2'],
    ['One', '1…', 'Two', '2'],
  ],
  // What was not answered goes back to where it was written.
  [['One: 1'], ['One: 1', 'Two'], ['One', '1']],
  [['One: 1'], ['One: 1', 'Two: 2…'], ['One', '1']],
  // The user has gone on elsewhere.
  [
    ['One: 1', 'Else: 2'],
    ['One: 1', 'Two: 2'],
    ['One', '1', 'Else', '2'],
  ],
])('an agent that tells %j of %j leaves %j', (told, shown, after) => {
  const { parts } = show(addShownBefore(talk(told, 'told'), show(talk(shown, 'shown'))));
  expect(parts.map((part) => ('text' in part ? part.text : 'problem' in part && part.problem))).toEqual(
    after,
  );
});
