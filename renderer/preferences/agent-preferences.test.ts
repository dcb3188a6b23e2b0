/*
 * Checks that stored agent preferences are read leniently: unusable parts are dropped or replaced
 * by defaults, and the rest is kept.
 */
import { expect, test } from 'vitest';
import { parseAgentPreferences } from './agent-preferences.ts';

const ids = (count: number) => Array.from({ length: count }, (_, index) => `agent-${index}`);
/**
 * One character more than the 80 that an ID may have.
 */
const long = 'a'.repeat(81);

// A former ID becomes two, and a repeated one keeps its first place. With 15 others before it, the
// two would make 17, so the limit of 16 cuts off the second.
test.each([
  [
    ['workbuddy-china', 'workbuddy'],
    ['workbuddy-china', 'workbuddy-international'],
  ],
  [['Codex', '-codex', 'my agent', long, 7, 'a.b_c-1'], ['a.b_c-1']],
  [ids(20), ids(16)],
  [
    [...ids(15), 'workbuddy'],
    [...ids(15), 'workbuddy-china'],
  ],
  ['codex', []],
])('of the hidden agents %j these are read: %j', (hiddenTerminalAgentIds, read) => {
  expect(parseAgentPreferences(JSON.stringify({ hiddenTerminalAgentIds })).hiddenTerminalAgentIds).toEqual(
    read,
  );
});

// Just a real `true` switches discovery on, and just a real `false` switches suggestions off, so
// 'true' and 0 both give the default. A snooze needs a known agent and a whole number from 0 up.
test('suggestions are read as far as they are sound', () => {
  const stored = {
    chatHistoryDiscoveryEnabled: 'true',
    setupSuggestions: {
      enabled: 0,
      dismissedSetupIds: ['codex', 'gone', 'codex'],
      snoozedUntil: { claude: 0, cursor: -1, pi: 1.5, hermes: '7', gone: 7 },
    },
  };
  expect(parseAgentPreferences(JSON.stringify(stored))).toEqual({
    hiddenTerminalAgentIds: [],
    chatHistoryDiscoveryEnabled: false,
    setupSuggestions: { enabled: true, dismissedSetupIds: ['codex'], snoozedUntil: { claude: 0 } },
  });
});

// An empty text in place of the suggestions counts as absent, so the result has no such field.
test.each([null, '', '{', '7', '{"setupSuggestions":""}'])('the stored text %j holds nothing', (text) => {
  expect(parseAgentPreferences(text)).toEqual({
    hiddenTerminalAgentIds: [],
    chatHistoryDiscoveryEnabled: false,
  });
});
