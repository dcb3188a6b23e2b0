/*
 * Runs the coordinator with a real worker through one life: a build that replaces another, two
 * updates, and the end. Each step compares the whole index, written as lines of sources and
 * target, so links that should have gone would show.
 */
import { expect, test } from 'vitest';
import { editorTaskScheduler } from '../../../documents/tasks/editor-task-scheduler.ts';
import type { MarkdownLinkGraphIndexSnapshot } from './link-graph.ts';
import { MarkdownLinkIndexCoordinator } from './link-index-coordinator.ts';

const TEXTS: Record<string, string> = { 'a.md': '[[b]] [[c]]', 'b.md': '[a](a.md)' };
const documents = ['a.md', 'b.md', 'c.md', 'gone.md'].map((path) => ({ path, name: path }));
const sources = documents.map(({ path }) => path);

async function read(path: string) {
  if (path === 'gone.md') throw new Error('no such file');
  // `c.md` has no text here, so it is only linked to, while the error for `gone.md` must not stop
  // the build.
  return { path, name: path, content: TEXTS[path] ?? null };
}
const linksOf = ({ backlinks }: MarkdownLinkGraphIndexSnapshot) =>
  backlinks.map(([target, from]) => `${from.map(({ sourcePath }) => sourcePath).join()} > ${target}`);

test('the index is built in the background, follows each save, and ends with its worker', async () => {
  const coordinator = new MarkdownLinkIndexCoordinator();
  const replaced = coordinator.buildFromReader(documents, sources, read);
  const build = coordinator.buildFromReader(documents, sources, read);
  replaced.cancel(); // is over already
  await expect(replaced.promise).rejects.toMatchObject({ name: 'AbortError' });
  expect(linksOf(await build.promise)).toEqual(['b.md > a.md', 'a.md > b.md', 'a.md > c.md']);

  // Three million characters exceed the limit of about two million, so the text counts as none:
  // its old link goes and `[[c]]` is not added.
  const tooLong = { ...documents[1]!, content: `[[c]]${' '.repeat(3 * 2 ** 20)}` };
  expect(linksOf(await coordinator.updateDocument(tooLong))).toEqual(['a.md > b.md', 'a.md > c.md']);
  const saved = { ...documents[0]!, content: '[[c]]' };
  expect(linksOf(await coordinator.updateDocument(saved))).toEqual(['a.md > c.md']);

  build.cancel();
  await expect(coordinator.updateDocument(saved)).rejects.toMatchObject({ name: 'AbortError' });
  // Polled, since the worker's task may end a little after the cancelling.
  await expect.poll(() => editorTaskScheduler.snapshot()).toEqual([]);
});
