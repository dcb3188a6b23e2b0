/*
 * Tests display patches together with the checks that guard a display. Random changes are sent
 * through creation, JSON, the patch check, application and the display check, and the result is
 * compared with the host's. Further cases cover text sent as an addition and the reasons given for
 * damaged displays.
 */
import { describe, expect, test } from 'vitest';
import { createEmptyAgentDisplay, type AgentProjection, type AgentTranscriptMessage } from './display.ts';
import { applyAgentDisplayPatch, assertAgentDisplayPatch, createAgentDisplayPatch } from './display-patch.ts';
import { assertAgentDisplay } from './display-schema.ts';

function message(id: string, text: string): AgentTranscriptMessage {
  return {
    id,
    role: 'assistant',
    turnId: 'turn-1',
    itemId: null,
    text,
    streaming: true,
    terminalState: null,
    sequence: 1,
  };
}

/**
 * Starts from an empty display, which is valid by itself, so a test names just the fields it is
 * about.
 */
function display(changes: Partial<AgentProjection>): AgentProjection {
  return { ...createEmptyAgentDisplay(), ...changes };
}

test('a page that gets patches as JSON shows what the host shows, whatever happens', () => {
  let seed = 7;
  const random = (most: number) => {
    seed = (seed * 1_103_515_245 + 12_345) % 2 ** 31;
    return (seed >> 16) % most; // the low bits repeat soon
  };
  let current = createEmptyAgentDisplay();
  let replica = createEmptyAgentDisplay();
  for (let step = 0; step < 400; step += 1) {
    const messages = [...current.messages];
    const place = random(messages.length + 1);
    const old = messages[place];
    const action = random(5);
    if (action === 0 || !old) messages.splice(place, 0, message(`m${step}`, 'x'.repeat(random(200))));
    else if (action === 1) messages.splice(place, 1);
    else if (action === 2) messages.unshift(...messages.splice(place, 1));
    else if (action === 3) messages[place] = { ...old, text: `${old.text} and more` };
    else messages[place] = old.truncated ? message(old.id, 'again') : { ...old, truncated: true };
    const next = display({ messages, lastSequence: step });

    // The trip through JSON drops fields that are undefined and all shared objects, so the replica
    // cannot pass by holding the host's own entries.
    const patch = assertAgentDisplayPatch(JSON.parse(JSON.stringify(createAgentDisplayPatch(current, next))));
    replica = assertAgentDisplay(applyAgentDisplayPatch(replica, patch));
    // An order alone is no change: it comes with the next one.
    const isMovedOnly = action === 2 && Object.keys(patch.collections).length === 0;
    if (!isMovedOnly) expect(replica).toEqual(next);
    // After a mere move the host takes over the replica's order. Both sides start the next step
    // alike, and the skipped difference does not fail a later comparison.
    current = isMovedOnly ? { ...next, messages: replica.messages } : next;
  }
});

// The 200 old characters become the offset and only `bc` travels. Applied to `after`, whose text
// already has 202 characters, the same patch must throw, or `bc` would be added twice.
test('long text that grows travels as what was added, and only fits the text it was made for', () => {
  const long = 'a'.repeat(200);
  const before = display({ messages: [message('m', long)] });
  const after = display({ messages: [message('m', `${long}bc`)] });
  const patch = createAgentDisplayPatch(before, after);
  expect(patch.collections.messages?.update).toEqual([
    { id: 'm', changes: {}, append: { text: { offset: 200, text: 'bc' } }, unset: [] },
  ]);
  expect(() => applyAgentDisplayPatch(after, patch)).toThrow('Agent display text revision is stale.');
});

/**
 * Valid as it stands, with neither a completion quality nor a recovery. Setting the quality to
 * `degraded` is what makes the recovery necessary.
 */
const turn = {
  id: 't',
  status: 'completed',
  startedAtSequence: 1,
  startedAtMs: null,
  completedAtSequence: 2,
  durationMs: 3,
  partIds: [],
};
/**
 * Refers to a part `p` that the display in the test does not have.
 */
const row = { id: 'row:p', partId: 'p', turnId: null, kind: 'tool', sequence: 1, estimatedHeight: 20 };

// Each case damages one thing in an empty display. The 2,001 missing entries show that the length
// is tested before any entry, as an undefined entry would be refused for another reason. In the
// last case each text has exactly the 131,072 characters allowed, but 70 of them make 9,175,040
// bytes, more than the 8,388,608 for the whole.
describe('a damaged display is refused', () => {
  test.each<[string, object]>([
    ['messages contains duplicate identities.', { messages: [message('m', ''), message('m', '')] }],
    ['messages requires streaming.', { messages: [{ ...message('m', ''), streaming: undefined }] }],
    ['message.text exceeds 131072 characters.', { messages: [message('m', 'x'.repeat(131_073))] }],
    ['messages exceeds the display window.', { messages: Array.from({ length: 2_001 }) }],
    ['rows.partId must reference a retained part.', { rows: [row] }],
    [
      'turn.recovery is required for degraded completion.',
      { turns: [{ ...turn, completionQuality: 'degraded' }] },
    ],
    [
      'history.reason must be null for complete or unrequested history.',
      { history: { coverage: 'complete', reason: 'read-limit' } },
    ],
    ['display contains an unsafe key.', { usage: { constructor: 1 } }],
    ['display must contain JSON data.', { usage: { tokens: Number.NaN } }],
    [
      'display exceeds the byte budget.',
      { messages: Array.from({ length: 70 }, (_, index) => message(`m${index}`, 'x'.repeat(131_072))) },
    ],
  ])('%s', (reason, changes) => {
    expect(() => assertAgentDisplay({ ...createEmptyAgentDisplay(), ...changes })).toThrow(reason);
  });
});
