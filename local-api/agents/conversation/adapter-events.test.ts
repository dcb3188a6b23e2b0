/*
 * Sends one turn down two ways, live through showAdapterEvent and later through
 * restoreAdapterEvent, and expects the same parts from both. The live way knows the attachment by
 * its listed path; the retelling has only the shape of the path to go by.
 */
import { expect, test } from 'vitest';
import { eventsOfTurn } from '../agent-events/agent-event.ts';
import { createLiveDisplay } from '../transcript/live-display.ts';
import { restoreAdapterEvent, showAdapterEvent } from './adapter-events.ts';
import { addShownBefore } from './shown-before.ts';

test('what an agent says of attachments, files and keys reads the same when it is told again, and stands there once', () => {
  const uuid = '0190a0a0-0000-7000-8000-000000000000';
  // The folder after attachments is a number, a hyphen and 36 characters, then come 36 more and
  // the file name. A path of another shape would not be recognised in the retelling.
  const staged = `/home/me/.config/agent-runtime/attachments/12-${uuid}/${uuid}/data.csv`;
  const tell = eventsOfTurn('t');
  const events = [
    tell('turn.started', { text: `Sum up "${staged}"` }),
    tell('activity.updated', { kind: 'command', status: 'completed', command: `wc ${staged}` }, 'a'),
    tell(
      'activity.updated',
      { kind: 'tool', status: 'completed', path: '/p/a.md', label: 'Read /p/a.md' },
      'b',
    ),
    tell('assistant.completed', { text: `\`${staged}\` holds sk-abcdefghijklmnop1234.` }),
    tell('turn.completed', {}),
  ];
  const live = createLiveDisplay();
  const place = { workspaceRoot: '/p', privatePaths: new Map([[staged, 'data.csv']]) };
  for (const event of events) showAdapterEvent(live, event, place);
  const shown = live.get();
  // The first part is left out here and below; the agent's own parts are compared.
  expect(shown.parts.slice(1)).toMatchObject([
    { command: 'wc [attachment:data.csv]' },
    { path: 'a.md', label: 'Read a.md' },
    { text: '`[attachment:data.csv]` holds [redacted].' },
  ]);

  const again = createLiveDisplay();
  const history = events.map((event) => restoreAdapterEvent(event, '/p'));
  again.applyHistory(addShownBefore(history, shown), null);
  // Ids and times belong to one display and may differ in the other, so they are blanked on both
  // sides.
  const withoutIds = (part: (typeof shown.parts)[number]) => ({
    ...part,
    id: '',
    beganAtMs: 0,
    durationMs: 0,
  });
  expect(again.get().parts.slice(1).map(withoutIds)).toEqual(shown.parts.slice(1).map(withoutIds));
});
