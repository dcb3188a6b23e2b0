/*
 * Plays both the agents and the user in a real temporary folder, and checks what the edit review
 * offers. Each test starts with three files whose texts have just become the baseline. A plain
 * write counts as somebody else's change until an absorb call claims it for the user. The tests
 * report changed paths themselves, and a flush then compares those files and moves the baseline
 * on, so the order of the steps decides what is shown.
 */
import { mkdir, rename, rm, symlink, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { makeTestFolder } from '../test-folder.ts';
import {
  absorbReplacedTexts,
  absorbWorkspaceEditReviewPath,
  beginTurnReview,
  disposeWorkspaceEditReview,
  endTurnReview,
  flushWorkspaceEditReviewChanges,
  getLatestWorkspaceEditReviewRequest,
  holdBackWorkspaceEditReviewPath,
  initializeWorkspaceEditReview,
  noteWorkspaceEditReviewPath,
} from './edit-review.ts';

let parent: string;
let root: string;

beforeEach(async () => {
  parent = makeTestFolder();
  root = path.join(parent, 'garden');
  await mkdir(at('docs/old'), { recursive: true });
  await writeFile(at('plan.md'), 'one\ntwo');
  await writeFile(at('docs/a.md'), 'a');
  await writeFile(at('docs/old/b.md'), 'b');
  await initializeWorkspaceEditReview(root);
});
afterEach(() => {
  disposeWorkspaceEditReview(root);
});

const at = (entry: string) => path.join(root, entry);

/** What is offered for review after these paths were reported as changed; null for anything in the folder. */
async function review(...changed: readonly (string | null)[]): Promise<readonly string[]> {
  for (const entry of changed) noteWorkspaceEditReviewPath(root, entry);
  const request = await flushWorkspaceEditReviewChanges(root);
  // A flush also returns the latest request when files have merely dropped out of it, so the list
  // can name files that were not reported this time.
  return request?.files.map((file) => `${file.status} ${file.path}`) ?? [];
}

test.each<[string, () => Promise<unknown>, readonly (string | null)[], readonly string[]]>([
  ['an edit', () => writeFile(at('plan.md'), 'one'), ['plan.md'], ['modified plan.md']],
  ['a new empty file', () => writeFile(at('new.md'), ''), ['new.md'], ['created new.md']],
  [
    'a folder that was moved',
    () => rename(at('docs'), at('texts')),
    ['docs', 'texts', 'texts/a.md'],
    ['deleted docs/a.md', 'deleted docs/old/b.md', 'created texts/a.md', 'created texts/old/b.md'],
  ],
  [
    'something somewhere',
    async () => {
      await rm(at('docs/old'), { recursive: true });
      await writeFile(at('plan.md'), 'three');
    },
    [null],
    ['deleted docs/old/b.md', 'modified plan.md'],
  ],
  ['other line breaks', () => writeFile(at('plan.md'), 'one\r\ntwo'), ['plan.md'], []],
  [
    'what nobody reads',
    async () => {
      // None of these may be offered, whether reported by path, through the folder around them or
      // with null.
      await mkdir(at('docs/Build'));
      await writeFile(at('docs/Build/out.txt'), 'x');
      await writeFile(at('docs/picture'), Buffer.from([1, 0]));
      await symlink(at('plan.md'), at('docs/link.md'));
    },
    ['docs', 'docs/Build/out.txt', null],
    [],
  ],
])('%s', async (_, happens, changed, files) => {
  await happens();
  expect(await review(...changed)).toEqual(files);
  // The first comparison has made the new texts the baseline, so the same reports find nothing
  // more.
  expect(await review(...changed)).toEqual([]);
});

test('a file that was taken away and brought back has not been edited', async () => {
  const moveTo = async (place: string, ...files: readonly string[]) => {
    // On the way back the file has already left the folder and this rename fails, which must not
    // end the step.
    await rename(at('plan.md'), path.join(parent, 'plan.md')).catch(() => {});
    if (place === 'back') await rename(path.join(parent, 'plan.md'), at('plan.md'));
    expect(await review('plan.md')).toEqual(files);
  };
  await moveTo('away', 'deleted plan.md');
  await moveTo('back');
  // The text that returns equals the one kept when the file went. That settles the path, and the
  // latest request stays but loses the file.
  expect(getLatestWorkspaceEditReviewRequest(root)?.files).toEqual([]);
  await writeFile(at('plan.md'), 'one');
  expect(await review('plan.md')).toEqual(['modified plan.md']);
});

test('the user is not shown their own text, but what an agent has written before and after it', async () => {
  const before = 'one\ntwo\nby an agent';
  await writeFile(at('plan.md'), before);
  noteWorkspaceEditReviewPath(root, 'plan.md');
  const text = `typed\n${before}`;
  await writeFile(at('plan.md'), text);
  // The baseline still holds “one\ntwo” while the save replaced a text with a third line. That
  // difference is noted as the work of others before the user's text becomes the baseline.
  const saved = absorbWorkspaceEditReviewPath(root, 'plan.md', { replaced: Buffer.from(before), text });
  // This write may come before the absorb has finished. The absorb uses the text handed to it and
  // does not read the file, so the “2” still differs from the baseline.
  await writeFile(at('plan.md'), text.replace('two', '2'));
  await saved;
  const request = await flushWorkspaceEditReviewChanges(root);
  // The agent's line from before the save and its “2” from after it form one hunk, without
  // “typed”.
  expect(request?.files[0]?.hunks).toMatchObject([{ oldText: 'two', newText: '2\nby an agent' }]);

  await rename(at('plan.md'), at('docs/plan.md'));
  // Without an edit, the absorb reads what is there now: no text at the old path, the moved text
  // at the new one. Both become the baseline.
  await Promise.all(['plan.md', 'docs/plan.md'].map((entry) => absorbWorkspaceEditReviewPath(root, entry)));
  expect(await review('plan.md', 'docs/plan.md')).toEqual([]);
});

test('below an answer stands all that was changed for it, and nothing else', async () => {
  await writeFile(at('docs/a.md'), 'earlier');
  // Compared before the turn begins, so this change is not counted for it.
  await review('docs/a.md');
  beginTurnReview(root, 'first');
  await writeFile(at('plan.md'), 'one\n2');
  await review('plan.md');
  await writeFile(at('new.md'), 'new');
  await review('new.md');
  await writeFile(at('docs/old/b.md'), 'changed for a moment');
  await review('docs/old/b.md');
  // The file ends with the text that it had when the turn began, so the turn does not list it,
  // although it was offered in between.
  await writeFile(at('docs/old/b.md'), 'b');
  await review('docs/old/b.md');
  const text = 'typed\none\n2';
  await writeFile(at('plan.md'), text);
  await absorbWorkspaceEditReviewPath(root, 'plan.md', { replaced: Buffer.from('one\n2'), text });
  const ended = await endTurnReview(root, 'first');
  expect(ended?.files).toMatchObject([
    { path: 'new.md', status: 'created' },
    { path: 'plan.md', hunks: [{ oldText: 'two', newText: '2' }] },
  ]);

  beginTurnReview(root, 'second');
  // The time is taken before the write, so the change is noted later than the end of the turn and
  // is left out of it.
  const until = performance.now();
  await writeFile(at('plan.md'), 'changed when it was over, and before anybody asked');
  await review('plan.md');
  expect(await endTurnReview(root, 'second', { until })).toBeNull();
  expect(await endTurnReview(root, 'first')).toBe(ended); // the page has been loaded again
});

test('who discards one change of an agent, or fetches what others did, still sees all that it changes else', async () => {
  beginTurnReview(root, 'turn');
  await writeFile(at('plan.md'), 'one');
  await writeFile(at('docs/a.md'), 'by an agent');
  expect(await review('plan.md', 'docs/a.md')).toHaveLength(2);
  await writeFile(at('plan.md'), 'one\ntwo');
  // Reads the whole folder. Only plan.md differs from the baseline, which holds “one” by now, so
  // it alone is settled; docs/a.md equals its baseline and stays open.
  await absorbReplacedTexts(root);
  // Nothing new is found in plan.md. The flush returns the earlier request without the settled
  // file, which leaves docs/a.md.
  expect(await review('plan.md')).toEqual(['modified docs/a.md']);
  await writeFile(at('docs/old/b.md'), 'by an agent');
  expect(await review('docs/old/b.md')).toEqual(['modified docs/old/b.md']);
  expect((await endTurnReview(root, 'turn'))?.files.map((file) => file.path)).toEqual([
    'docs/a.md',
    'docs/old/b.md',
  ]);
});

test('nobody has edited the files of a drive that was pulled out', async () => {
  await rename(root, `${root}-away`);
  await expect(review(null)).rejects.toThrow('no such file');
  // The identity of this folder is not that of the one the baseline came from, so the baseline is
  // taken afresh and three missing files do not count as deleted.
  await mkdir(root); // the empty place where drives are mounted
  expect(await review(null)).toEqual([]);
  await rm(root, { recursive: true });
  await rename(`${root}-away`, root);
  expect(await review(null)).toEqual([]);
  // Being called modified, not created, shows that the baseline was read again when the folder
  // came back.
  await writeFile(at('plan.md'), 'new');
  expect(await review('plan.md')).toEqual(['modified plan.md']);
});

test('in a folder too large to know, an old file is not called new', async () => {
  const megabyte = 'x'.repeat(1024 * 1024);
  for (let number = 0; number < 20; number += 1) await writeFile(at(`${number}.txt`), megabyte);
  // The baseline has to be taken again with the large files in place. It cannot hold all of them
  // and is marked as incomplete.
  disposeWorkspaceEditReview(root);
  await initializeWorkspaceEditReview(root);
  // With ten files fewer, the comparison can reach some that have no text in the baseline. As the
  // whole root is compared, these are passed over; the removed ones may still be listed as
  // deleted.
  for (let number = 0; number < 10; number += 1) await rm(at(`${number}.txt`));
  const files = await review(null);
  expect(files.filter((file) => file.startsWith('created'))).toEqual([]);
});

test('a comparison in the middle of a save does not show the user their own text', async () => {
  const endHold = holdBackWorkspaceEditReviewPath(root, 'plan.md');
  await writeFile(at('plan.md'), 'mine');
  await writeFile(at('docs/a.md'), 'theirs');
  // While the hold lasts, plan.md is put back among the pending paths and its baseline is left
  // alone.
  expect(await review('plan.md', 'docs/a.md')).toEqual(['modified docs/a.md']);
  await absorbWorkspaceEditReviewPath(root, 'plan.md', { replaced: Buffer.from('one\ntwo'), text: 'mine' });
  // The hold ends only after the absorb. The other way round, a comparison in between would find
  // “mine” against the old baseline and offer it.
  endHold();
  // No path is reported here: plan.md is still pending from before, and now equals its baseline.
  expect(await review()).toEqual([]);
  await writeFile(at('plan.md'), 'mine, and theirs');
  expect(await review('plan.md')).toEqual(['modified plan.md']);
});

test('an answer lists what its agent has changed in the file that the user is just writing in, and the next one does not', async () => {
  // Keeps the order of a real save: hold, write, absorb, release. What is passed as `meanwhile`
  // runs while the file already has the new text and the baseline does not.
  const save = async (replaced: string, text: string, meanwhile = async () => {}) => {
    const endHold = holdBackWorkspaceEditReviewPath(root, 'plan.md');
    await writeFile(at('plan.md'), text);
    await meanwhile();
    await absorbWorkspaceEditReviewPath(root, 'plan.md', { replaced: Buffer.from(replaced), text });
    endHold();
  };
  const files = async (turn: string) =>
    (await endTurnReview(root, turn))?.files.map(({ hunks }) => hunks.map(({ newText }) => newText));
  beginTurnReview(root, 'first');
  await writeFile(at('plan.md'), 'one\ntwo\ntheirs');
  // Only noted, not compared: the agent's line is first found by the absorb of the next save, from
  // the text that was replaced.
  noteWorkspaceEditReviewPath(root, 'plan.md');
  await save('one\ntwo\ntheirs', 'typed\none\ntwo\ntheirs');
  await save('typed\none\ntwo\ntheirs', 'typed more\none\ntwo\ntheirs', async () => {
    expect(await review('plan.md')).toEqual(['modified plan.md']);
    // The file is held back at this moment, but “theirs” was noted during the first save, so the
    // turn can list it without reading the file.
    expect(await files('first')).toEqual([['theirs']]);
    beginTurnReview(root, 'second');
  });
  expect(await review('plan.md')).toEqual([]);
  // The second save replaced just what the baseline held, so nothing is noted for this turn. Its
  // request is null, which the helper turns into undefined.
  expect(await files('second')).toBeUndefined();
});
