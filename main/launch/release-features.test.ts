import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import type { RuntimeFacts } from '#runtime/port.ts';
import { offersFeature } from './release-features.ts';

const YES = { marrovekCapabilities: { gitAutoCommit: true } };

test.each<[string, object, boolean, string, boolean | string]>([
  ['a release with it', YES, true, '', true],
  ['a release without it, whatever the environment says', {}, true, '1', false],
  ['a build from sources', {}, false, '', false],
  ['a build from sources that wants it', {}, false, '1', true],
  [
    'one that does not say yes or no',
    { marrovekCapabilities: { gitAutoCommit: 'yes' } },
    true,
    '',
    'must be boolean',
  ],
  ['one that packing would change', { build: { extraMetadata: YES } }, true, '', 'cannot override'],
  ['one that packing repeats', { ...YES, build: { extraMetadata: YES } }, true, '', true],
])('%s', (_, release, packaged, wish, expected) => {
  const application = makeTestFolder();
  writeFileSync(path.join(application, 'package.json'), JSON.stringify(release));
  const facts = { packaged, folders: { application } } as RuntimeFacts;
  const ask = () => offersFeature('gitAutoCommit', facts, { MARROVEK_ENABLE_GIT_AUTO_COMMIT: wish });
  if (typeof expected === 'string') expect(ask).toThrow(expected);
  else expect(ask()).toBe(expected);
});
