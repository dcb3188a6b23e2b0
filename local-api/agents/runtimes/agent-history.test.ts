import { expect, test } from 'vitest';
import { eventsOfTurn } from '../agent-events/agent-event.ts';
import { createStoredCheck, joinTurns, MAX_HISTORY_EVENTS, readHistoryPage } from './agent-history.ts';

test('conversations of an agent are listed also without their dates, and beside one that has no name', () => {
  const listed = {
    providerSessionId: 'a/b',
    updatedAt: '2026-01-01T02:00:00+02:00',
    createdAt: undefined,
    title: 'Title ',
  };
  const known = { providerSessionId: 'a/b', title: 'Title' };
  const [date, unknown] = ['2026-01-01T00:00:00.000Z', '1970-01-01T00:00:00.000Z'];
  const entries = [listed, { ...listed, providerSessionId: 7 }, { ...listed, updatedAt: 'soon' }];
  expect(readHistoryPage(entries, '2')).toEqual({
    sessions: [
      { ...known, createdAt: date, updatedAt: date },
      { ...known, createdAt: unknown, updatedAt: unknown },
    ],
    nextCursor: '2',
  });
});

test('calls to which a model gave the same name are told one by one', () => {
  const tell = eventsOfTurn('t');
  const call = (command: string) =>
    (['running', 'completed'] as const).map((status) =>
      tell('activity.updated', { kind: 'command', command, status }, 'call_0'),
    );
  const [[, one], [, two]] = [call('one'), call('two')];
  expect(joinTurns([[...call('one'), ...call('two')]]).events).toEqual([one, two]);
});

test('of too many turns the newest stays, however long it is', () => {
  const turnOf = (id: string, length: number) =>
    Array.from({ length }, (_, index) =>
      eventsOfTurn(id)('assistant.completed', { text: 'Word' }, `${index}`),
    );
  const newest = turnOf('t3', MAX_HISTORY_EVENTS + 1);
  const read = joinTurns([turnOf('t1', 1), turnOf('t2', 2), newest]);
  expect(read).toEqual({ events: newest, gap: 'read-limit' });
});

test('a conversation that is stored while somebody still looks for it is found', async () => {
  const looks = [false, true];
  const stored = Promise.withResolvers<void>();
  const check = createStoredCheck(async () => looks.shift()!, stored.resolve);
  void check();
  void check();
  await stored.promise;
});
