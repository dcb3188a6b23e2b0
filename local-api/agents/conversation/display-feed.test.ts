/*
 * Drives the feed with a real live display and a hand-made conversation, and collects what would
 * be posted to a page.
 */
import { expect, test } from 'vitest';
import type { AgentSessionNews } from '#shared/agents/contract/session-snapshot.ts';
import { createLiveDisplay } from '../transcript/live-display.ts';
import { feedPage } from './display-feed.ts';

test('a page that sleeps gets no more than it can hold, and starts over when it wakes', () => {
  const display = createLiveDisplay();
  const snapshot = () => ({ revision: display.revision(), display: display.get() });
  const posted: AgentSessionNews[] = [];
  // The feed tells a new list by identity, so replacing the array counts as a change.
  let commands: readonly object[] = [];
  const conversation = { display, snapshot, metadata: () => ({}), commands: () => commands };
  const page = feedPage(conversation as never, (news) => posted.push(news));
  const speak = () => display.apply({ type: 'assistant.delta', payload: { text: 'word ' } });
  // Nothing is noted as shown meanwhile, so the feed stops posting at its limit of 512 unseen
  // items, long before 2,000.
  for (let count = 0; count < 2_000; count += 1) speak();
  expect(posted.length).toBeLessThan(1_000);

  page.noteShown(posted.length - 1);
  // After falling behind, a page gets a whole snapshot instead of the changes it missed.
  expect(posted.at(-1)).toMatchObject({ snapshot: { revision: display.revision() } });
  speak();
  expect(posted.at(-1)).toMatchObject({ change: { revision: display.revision() } });
  commands = [{ name: 'review' }];
  speak();
  expect(posted.at(-1)).toMatchObject({ change: { commands } });
  speak();
  expect(posted.at(-1)).not.toHaveProperty('change.commands');
  page.stop();
  const { length } = posted;
  speak();
  expect(posted).toHaveLength(length);
});
