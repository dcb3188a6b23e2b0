import { expect, test } from 'vitest';
import { parseCloudPublicSession } from './cloud-session.ts';

const session = {
  expires_in: 3600,
  expires_at: 1_750_000_000_000,
  user_id: 'u1',
  user_email: 'ada@example.test',
  api_base_url: 'https://cloud.example.test/api/v1',
  session_generation: 'g1',
  status: 'refreshing',
};

test.each<[object | null, object | null]>([
  [{}, {}],
  [{ token: 'secret' }, {}],
  [
    { expires_in: '3600', expires_at: undefined, status: 'new' },
    { expires_in: 0, expires_at: 0, status: 'authenticated' },
  ],
  [{ user_email: 'ada' }, null],
  [{ user_id: ' ' }, null],
  [{ session_generation: 7 }, null],
  [null, null],
])('a session with %j is read with %j', (change, expected) => {
  expect(parseCloudPublicSession(change && { ...session, ...change })).toEqual(
    expected && { ...session, ...expected },
  );
});
