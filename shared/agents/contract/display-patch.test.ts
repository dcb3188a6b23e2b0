/*
 * Checks display patches from both ends: that applying them rebuilds the next display, and that
 * growing text is sent as its new ending alone.
 */
import { expect, test } from 'vitest';
import { EMPTY_AGENT_DISPLAY, type AgentAnswer } from './display.ts';
import { applyAgentDisplayPatch, createAgentDisplayPatch } from './display-patch.ts';

function answer(id: string, text: string): AgentAnswer {
  return { kind: 'assistant', id, turnId: 't', itemId: null, text, streaming: true };
}

test('a page that gets patches as JSON shows what the host shows, whatever happens', () => {
  // A fixed seed gives the same 400 steps on each run, so a failure can be repeated.
  let seed = 7;
  const random = (most: number) => {
    seed = (seed * 1_103_515_245 + 12_345) % 2 ** 31;
    return (seed >> 16) % most; // the low bits repeat soon
  };
  let current = EMPTY_AGENT_DISPLAY;
  let replica = EMPTY_AGENT_DISPLAY;
  for (let step = 0; step < 400; step += 1) {
    const parts = [...current.parts] as AgentAnswer[];
    // The place may lie one past the end; there is no old part there, and the step then inserts
    // one.
    const place = random(parts.length + 1);
    const old = parts[place];
    const action = random(5);
    if (action === 0 || !old) parts.splice(place, 0, answer(`m${step}`, 'x'.repeat(random(200))));
    else if (action === 1) parts.splice(place, 1);
    else if (action === 2) parts.unshift(...parts.splice(place, 1));
    else if (action === 3) parts[place] = { ...old, text: `${old.text} and more` };
    else parts[place] = old.truncated ? answer(old.id, 'again') : { ...old, truncated: true };
    const next = { ...current, parts, isCut: random(2) === 0 };

    const patch = JSON.parse(JSON.stringify(createAgentDisplayPatch(current, next)));
    // The replica is built from patches alone, so a mistake in one step would still show in later
    // ones.
    replica = applyAgentDisplayPatch(replica, patch);
    expect(replica).toEqual(next);
    current = next;
  }
});

// The first part is the same object in both displays and leaves no trace in the patch. `Once ` is
// the start of `Once upon`, which leaves `upon` to send.
test('text that grows travels as what was added', () => {
  const before = { ...EMPTY_AGENT_DISPLAY, parts: [answer('one', 'Yes.'), answer('two', 'Once ')] };
  const after = { ...before, parts: [before.parts[0]!, answer('two', 'Once upon')] };
  expect(createAgentDisplayPatch(before, after)).toEqual({
    values: {},
    removed: [],
    replaced: [],
    grown: [{ id: 'two', field: 'text', more: 'upon' }],
    added: [],
  });
});
