import { expect, test } from 'vitest';
import { readHistoryPage } from './agent-history.ts';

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
