import { expect, test } from 'vitest';
import { TEST_MS } from '../scripts/patience.ts';
import { liveThrough } from './survival/life.ts';

/*
 * Every ordinary run tries the same things. A long one tries new ones, and prints the seed with which a failure can be
 * tried again:
 *
 *     SURVIVAL_MINUTES=10 npx vitest run e2e/text-survives.test.ts
 *     SURVIVAL_SEED=17 npx vitest run e2e/text-survives.test.ts
 */
const LIFE_MS = 17_000;
const AT_ONCE = 3;

const minutes = Number(process.env['SURVIVAL_MINUTES'] ?? 0);
const firstSeed = Number(process.env['SURVIVAL_SEED'] ?? (minutes > 0 ? Date.now() % 1_000_000 : 1));

test('what a person has written survives', { timeout: minutes * 60_000 + TEST_MS }, async () => {
  const end = Date.now() + minutes * 60_000;
  let seed = firstSeed;

  async function live(): Promise<void> {
    do {
      const ownSeed = seed++;
      const { losses, story } = await liveThrough(ownSeed, LIFE_MS);
      if (losses.length > 0) console.log(`SURVIVAL_SEED=${ownSeed}\n${story}`);
      expect(losses).toEqual([]);
    } while (Date.now() < end);
  }
  await Promise.all(Array.from({ length: minutes > 0 ? AT_ONCE : 1 }, live));
});
