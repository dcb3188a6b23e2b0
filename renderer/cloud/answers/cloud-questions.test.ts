import { expect, test } from 'vitest';
import { normalizeRepositoryAddress } from './cloud-questions.ts';

test.each([
  [' https://cloud.example.test/git/p1.git ', 'https://cloud.example.test/git/p1.git'],
  ['http://localhost:4870/git/p1.git', 'http://localhost:4870/git/p1.git'],
  ['https://example.test/x.git;id', ''],
  ['https://ada:secret@example.test/x.git', ''],
  ['http://example.test/x.git', ''],
  ['javascript:alert(1)', ''],
  ['--upload-pack=touch x', ''],
])('%j is shown as %j', (address, shown) => {
  expect(normalizeRepositoryAddress(address)).toBe(shown);
});
