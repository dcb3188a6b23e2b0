import { expect, test } from 'vitest';
import { eventsOfTurn } from '../agent-events/agent-event.ts';
import { joinTurns, MAX_HISTORY_EVENTS, readHistoryPage } from './agent-history.ts';

test('one conversation that cannot be read fails its page of the history', () => {
  const good = {
    providerSessionId: 'a/b',
    updatedAt: '2026-01-01T02:00:00+02:00',
    createdAt: undefined,
    title: 'Title ',
  };
  expect(readHistoryPage([good], undefined)).toEqual({
    sessions: [
      {
        providerSessionId: 'a/b',
        title: 'Title',
        createdAt: '2026-01-01T00:00:00.000Z',
        updatedAt: '2026-01-01T00:00:00.000Z',
      },
    ],
    nextCursor: null,
  });
  expect(() => readHistoryPage([good, { ...good, updatedAt: null }], '2')).toThrow('cannot be read');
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
  expect(read).toEqual({ events: newest, isPartial: true });
});
