/*
 * Drives a WorkspaceTree against a small storage kept in memory and checks what a user would see
 * of it. Each test connects a tree to a port, changes the entries or the answers behind its back,
 * lets pending work run out and then compares a one-line drawing of the nodes and open folders.
 * Holding back or failing a request is what brings about the awkward orders of events: a change
 * during a listing, a late answer, a move that stops halfway.
 */
import { expect, test } from 'vitest';
import type { DataNode } from '../../core/data-node.ts';
import type { DataPort } from '../../core/data-port.ts';
import { withEditorDocumentOperations } from '../../documents/moves/document-resource-operations.ts';
import { WorkspaceTree, type DataWorkspaceExplorerSession } from './workspace-tree.ts';

/** Storage with these entries; a folder's name ends in "/". `answers` can hold back or fail what it is asked. */
function createStorage(...initial: readonly string[]) {
  const entries = new Set(initial);
  const answers = { before: async (_request: string): Promise<void> => {} };
  const asked: string[] = [];
  // A folder exists only through what lies in it: "a" is one as long as some entry starts with
  // "a/", so it goes when its last entry does.
  const isFolder = (path: string) => [...entries].some((entry) => entry.startsWith(`${path}/`));
  const describe = (path: string): DataNode => {
    const type = isFolder(path) ? 'folder' : 'file';
    return { id: path, path, name: path.split('/').at(-1)!, type };
  };
  // The request is noted before it is held back or fails, so `asked` also names those that came to
  // nothing.
  const ask = async (request: string) => {
    asked.push(request);
    await answers.before(request);
  };
  const port: DataPort = {
    async listChildren(folder) {
      const inside = folder === null ? '' : `${folder}/`;
      // The names are read before the wait below. A listing that is held back therefore brings
      // what was there when it was asked for, not what has been added since.
      const names = [...entries].filter((entry) => entry.startsWith(inside) && entry !== inside);
      // Only the next step of each path counts, and the set merges repeats: for "a", the entry
      // "a/b/c.md" gives "a/b".
      const paths = new Set(names.map((entry) => inside + entry.slice(inside.length).split('/')[0]));
      await ask(`list ${folder ?? '.'}`);
      // Stands for a listing that stops early: such an entry is left out here, while `resolveNode`
      // still finds it.
      return [...paths].filter((path) => !path.endsWith('unlisted')).map(describe);
    },
    async resolveNode(path) {
      return entries.has(path) || isFolder(path) ? describe(path) : null;
    },
    async moveNode(from, to) {
      // Asked first, so a move that fails leaves the entries as they were.
      await ask(`move ${from} to ${to}`);
      for (const entry of entries) {
        if (entry !== from && !entry.startsWith(`${from}/`)) continue;
        entries.delete(entry);
        // The rest of the path is kept: moving "a/b" to "to/b" turns "a/b/c.md" into "to/b/c.md".
        // The loop also visits what it adds, so the target must not lie inside the folder that is
        // moved.
        entries.add(to + entry.slice(from.length));
      }
    },
  };
  return { port, entries, answers, asked };
}

/**
 * A timer fires only after the promise callbacks that are waiting, so whatever is not held back
 * has finished by then.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve));

async function open(port: DataPort, expandedPaths: readonly string[] = []) {
  const tree = new WorkspaceTree(port, null, expandedPaths);
  tree.connect(port);
  await settle();
  return tree;
}

/** What the tree shows, one folder in brackets after the other. */
function draw(tree: WorkspaceTree): string {
  const { nodes, expandedPaths } = tree.getState();
  const drawNode = ({ name, path, type, children }: DataNode): string => {
    if (type !== 'folder') return name;
    // A closed folder ends in "/", an open one without entries is "a[]", and "a[?]" is open but
    // not yet listed.
    return expandedPaths.has(path) ? `${name}[${children?.map(drawNode).join(' ') ?? '?'}]` : `${name}/`;
  };
  return nodes.map(drawNode).join(' ');
}

test('a tree is shown when all its open folders have been listed, the outer ones first', async () => {
  const { port, asked } = createStorage('a/b/c.md', 'd.md');
  // The inner folder is given first on purpose. Sorting by depth puts "a" before "a/b", and "gone"
  // is not asked for because the top level does not name it.
  const tree = new WorkspaceTree(port, null, ['a/b', 'a', 'gone']);
  tree.connect(port);
  expect(tree.getState().pending).toBe(true);
  await settle();
  expect(tree.getState().pending).toBe(false);
  expect(asked).toEqual(['list .', 'list a', 'list a/b']);
  expect(draw(tree)).toBe('a[b[c.md]] d.md');
});

test('a tree of the last time is shown at once and brought up to date', async () => {
  const { port } = createStorage('a/new.md');
  const folder = { id: 'a', path: 'a', name: 'a', type: 'folder' } as const;
  const old = { id: 'a/old.md', path: 'a/old.md', name: 'old.md', type: 'markdown' } as const;
  const session: DataWorkspaceExplorerSession = {
    tree: [{ ...folder, children: [old] }],
    rootLoaded: true,
    expandedPaths: ['a'],
  };
  const tree = new WorkspaceTree(port, session, []);
  // The session says that the top level was loaded, so there is something to show before any port
  // is asked.
  expect(tree.getState().pending).toBe(false);
  expect(draw(tree)).toBe('a[old.md]');
  tree.connect(port);
  await settle();
  expect(draw(tree)).toBe('a[new.md]');
});

test('a folder that cannot be listed says why, and opens when it can', async () => {
  const { port, answers } = createStorage('a/b.md');
  const tree = await open(port);
  const folder = tree.find('a')!;
  answers.before = async () => {
    throw new Error('The drive is away.');
  };
  await tree.toggleFolder(folder, true);
  expect([draw(tree), tree.getState().error?.message]).toEqual(['a/', 'The drive is away.']);
  answers.before = async () => {};
  await tree.toggleFolder(folder, true);
  expect([draw(tree), tree.getState().error]).toEqual(['a[b.md]', null]);
});

test('a change that comes while a folder is being listed is not missed', async () => {
  const { port, entries, answers } = createStorage('a.md');
  const tree = await open(port);
  const late = Promise.withResolvers<void>();
  answers.before = () => late.promise;
  tree.refresh();
  // The listing has to read its names before "b.md" is added. Without this wait it would find the
  // new entry by itself and the test would prove nothing.
  await settle();
  entries.add('b.md');
  // Starts no second round beside the first, but marks it stale, so that it begins anew once the
  // held listing is through.
  tree.refresh();
  late.resolve();
  await settle();
  expect(draw(tree)).toBe('a.md b.md');
});

test('a snapshot that replaces everything is never mixed with the one before', async () => {
  const { port, entries, answers } = createStorage('old/a.md', 'other/b.md');
  const tree = await open(port, ['old', 'other']);
  // Collects every distinct drawing that a listener gets to see, so a mixture that is shown only
  // for a moment is caught too.
  const shown = new Set<string>();
  tree.subscribe(() => shown.add(draw(tree)));
  const late = Promise.withResolvers<void>();
  answers.before = () => late.promise;
  tree.refresh();
  await settle();
  entries.clear();
  // Both folders keep their names but not their files. New top-level entries beside old contents,
  // such as "new.md old[a.md] other[b.md]", would be a third drawing.
  for (const name of ['new.md', 'old/c.md', 'other/d.md']) entries.add(name);
  answers.before = async () => {};
  tree.refresh({ atomic: true });
  await settle();
  // The answer for the first refresh comes last and must be ignored, since the atomic one has
  // replaced the map of listings it belongs to.
  late.resolve();
  await settle();
  expect([...shown]).toEqual(['old[a.md] other[b.md]', 'new.md old[c.md] other[d.md]']);
});

test('an entry beyond the end of a listing is found, and stays until it is deleted', async () => {
  const { port, entries } = createStorage('a/b.md', 'a/unlisted');
  const tree = await open(port);
  expect(await tree.loadLinkedPathNode('a/unlisted')).toMatchObject({ path: 'a/unlisted' });
  expect(await tree.loadLinkedPathNode('a/missing')).toBeNull();
  tree.refresh();
  await settle();
  expect(draw(tree)).toBe('a[b.md unlisted]');
  // From now on `resolveNode` gives null for it, which makes the tree forget the path at its next
  // listing.
  entries.delete('a/unlisted');
  tree.refresh();
  await settle();
  expect(draw(tree)).toBe('a[b.md]');
});

test('a move that fails stops the ones behind it, and the user hears of it', async () => {
  const { port, asked, answers } = createStorage('a/b/c.md', 'd.md', 'e.md', 'to/f.md');
  const tree = await open(withEditorDocumentOperations(port), ['a', 'a/b']);
  const [folder, file, other, target] = tree.getState().nodes;
  answers.before = async (request) => {
    if (request.startsWith('move d.md')) throw new Error('No access.');
  };
  asked.length = 0;
  const inside = tree.find('a/b/c.md')!; // comes along with its folder
  // Of the five, the nested file and the target itself drop out. "a" is moved, "d.md" fails, and
  // "e.md" is never tried.
  await tree.moveNodes([folder!, inside, target!, file!, other!], 'to');
  await settle();
  expect(asked.filter((request) => request.startsWith('move'))).toEqual([
    'move a to to/a',
    'move d.md to to/d.md',
  ]);
  // Has to be checked before the folder is toggled, because that dismisses the error.
  expect(tree.getState().error).toEqual({ message: 'No access.', subject: 'd.md' });
  await tree.toggleFolder(tree.find('to')!, true);
  await settle();
  expect(draw(tree)).toBe('d.md e.md to[f.md a[b[c.md]]]');
});

test('what was moved or renamed is at its new place at once, open and with all that was in it', async () => {
  const { port, answers } = createStorage('a/b/c.md', 'to/A.md', 'to/x.md', 'to/Folder/y.md', 'closed/z.md');
  const files = withEditorDocumentOperations(port);
  const tree = await open(files, ['a', 'a/b', 'to']);
  answers.before = async (request) => {
    // No listing ever answers from here on, so the drawings below can only come from following the
    // moves themselves.
    if (request.startsWith('list')) await new Promise(() => {}); // storage is slow
  };
  await files.moveNode!('a/b', 'to/b');
  expect(draw(tree)).toBe('a[] to[b[c.md] Folder/ A.md x.md] closed/');
  expect(tree.find('to/b/c.md')).toMatchObject({ id: 'to/b/c.md' });
  await files.moveNode!('to/A.md', 'closed/A.md');
  // "closed" has never been listed, so the file leaves "to" without appearing anywhere else in the
  // loaded tree.
  expect(draw(tree)).toBe('a[] to[b[c.md] Folder/ x.md] closed/');
  await files.moveNode!('to/x.md', 'to/Eve.md'); // keys that follow at once are for the new name
  expect(draw(tree)).toBe('a[] to[b[c.md] Folder/ Eve.md] closed/');
});

test('a folder that has become small enough is no longer said to go on', async () => {
  const last: DataNode = { id: 'a', path: 'a', name: 'a', type: 'file' };
  let moreFollow = true;
  // The two answers differ in `moreFollow` alone. If that field were not compared, the listing
  // would count as unchanged and the old node would stay.
  const tree = await open({ listChildren: async () => [moreFollow ? { ...last, moreFollow } : last] });
  moreFollow = false;
  tree.refresh();
  await settle();
  expect(tree.getState().nodes).toEqual([last]);
});
