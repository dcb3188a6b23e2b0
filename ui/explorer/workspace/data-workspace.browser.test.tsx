/*
 * Drives the whole data workspace in a real browser and checks what a user or a host can observe:
 * selection, navigation, the rows' extra controls, resizing, links, pictures and backlinks. A
 * small in-memory port stands for storage, and tests that need slow, failing or counted calls wrap
 * or replace it. The helper that opens a workspace records the state handed to the main slot, so
 * tests act through clicks and keys and then read the newest state. Since rendering, listing and
 * reading are asynchronous, nearly all expectations about a result wait for it instead of reading
 * it at once.
 */
import { createRef } from 'react';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import type { DataNode } from '../../core/data-node.ts';
import type { DataPort } from '../../core/data-port.ts';
import { createWorkspaceContentChange } from '../../core/workspace-content-change.ts';
import type { DocumentPersistedCommit } from '../../documents/editing/document-session-types.ts';
import { tellOfSavedDocument } from '../../documents/editing/saved-documents.ts';
import { getEditorStorageIdentity } from '../../documents/inputs/editor-storage-identity.ts';
import { invalidateDocumentInputs } from '../../documents/open-documents.ts';
import { render } from '../../fixtures/render.tsx';
import '../../kit/styles/index.css';
import type { DataWorkspaceState } from './data-workspace-props.ts';
import { DataWorkspace } from './data-workspace.tsx';

const workspace = { id: 'garden', path: '/garden', name: 'Garden' } as Workspace;
const describe = (path: string, type: DataNode['type'] = 'markdown'): DataNode => ({
  id: path,
  path,
  name: path.split('/').at(-1)!,
  type,
});
/**
 * The root (a null folder) holds one folder and three files. Any other folder answers with
 * docs/inside.md, so a test that needs deeper folders has to bring its own listing.
 */
const port: DataPort = {
  listChildren: async (folder) =>
    folder === null
      ? [describe('docs', 'folder'), ...['one.md', 'two.md', 'three.md'].map((path) => describe(path))]
      : [describe('docs/inside.md')],
};

/**
 * Renders the workspace at a fixed height and returns getters, not values. The main slot is used
 * as a probe: it stores the state of each render and prints the active path, which the active()
 * locator then looks for.
 */
async function open(
  onActivePathChange?: (path: string | null) => void | Promise<void>,
  dataPort: DataPort = port,
) {
  const states: DataWorkspaceState[] = [];
  render(
    <div style={{ display: 'flex', height: 400 }}>
      <DataWorkspace
        workspace={workspace}
        dataPort={dataPort}
        onActivePathChange={onActivePathChange}
        mainSlot={(state) => {
          states.push(state);
          return <p>Active: {state.activePath ?? 'nothing'}</p>;
        }}
      />
    </div>,
  );
  // The listing arrives asynchronously, so no test may click before a first row is there.
  await expect.element(page.getByRole('treeitem').first()).toBeInTheDocument();
  // Looks up the last recorded state at each call. A state kept in a variable would go on showing
  // the selection and link graph of an older render.
  const state = () => states.at(-1)!;
  return { state, selected: () => state().selectedPaths };
}
const row = (name: string) => page.getByRole('treeitem', { name });
const active = (path: string) => page.getByText(`Active: ${path}`);

test('a range begins where the user has last been', async () => {
  const { selected } = await open();
  await row('one.md').click();
  await row('three.md').click({ modifiers: ['Shift'] });
  await vi.waitFor(() => expect(selected()).toEqual(['one.md', 'two.md', 'three.md']));
  // Taking two.md out of the selection still counts as going there: the selection is one.md and
  // three.md while the active document is two.md.
  await row('two.md').click({ modifiers: ['ControlOrMeta'] });
  await vi.waitFor(() => expect(selected()).toEqual(['one.md', 'three.md']));
  await expect.element(active('two.md')).toBeInTheDocument();
  // Opens the folder, since inside.md has no row before that.
  await row('docs').click();
  await row('inside.md').click();
  await vi.waitFor(() => expect(selected()).toEqual(['docs/inside.md']));
  // Selects the rows in tree order, with the opened folder and its child first, not in the order
  // in which they were clicked.
  await userEvent.keyboard('{ControlOrMeta>}a{/ControlOrMeta}');
  await vi.waitFor(() =>
    expect(selected()).toEqual(['docs', 'docs/inside.md', 'one.md', 'two.md', 'three.md']),
  );
  // The Shift click and the select-all key must act on rows and leave no page text selected.
  expect(document.getSelection()!.toString()).toBe('');
});

test('files are marked without their projects, which would stand for all that is in them', async () => {
  // The flag marks a folder as the root of a project, in contrast to the plain folder that
  // describe() makes.
  const project = (path: string) => ({ ...describe(path, 'folder'), workspaceFolderRoot: true });
  const { selected } = await open(undefined, {
    listChildren: async (folder) =>
      folder === null ? ['Garden', 'Kitchen'].map(project) : [describe(`${folder}/of ${folder}.md`)],
  });
  // Neither project is clicked open first, so the test also depends on their files being shown
  // from the start.
  await row('of Garden.md').click();
  await row('of Kitchen.md').click({ modifiers: ['Shift'] });
  // The row of Kitchen lies between the two files and so within the range, yet it is left out.
  // Were it selected, an action on the selection would reach the whole project.
  await vi.waitFor(() => expect(selected()).toEqual(['Garden/of Garden.md', 'Kitchen/of Kitchen.md']));
});

test('a document that cannot be left stays, with its selection, and says why', async () => {
  // Throwing from the host's callback refuses the move. Only two.md is refused, so the moves to
  // one.md before and three.md after go through.
  const { selected } = await open((path) => {
    if (path === 'two.md') throw new Error('The disk is full.');
  });
  await row('one.md').click();
  await row('two.md').click();
  await expect.element(page.getByText('The disk is full.', { exact: false })).toBeInTheDocument();
  await expect.element(active('one.md')).toBeInTheDocument();
  // The refused click must not leave two.md marked while one.md is still the open document.
  expect(selected()).toEqual(['one.md']);
  // A move that succeeds takes the earlier failure away, so the alert does not outlive its cause.
  await row('three.md').click();
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
});

test('where the user went last is where they arrive, however long each step takes', async () => {
  // Holds the move to one.md open while the user already clicks two.md, whose callback returns at
  // once. The older move therefore finishes its wait after the newer one was asked for.
  const slow = Promise.withResolvers<void>();
  const { selected } = await open((path) => (path === 'one.md' ? slow.promise : undefined));
  await row('one.md').click();
  await row('two.md').click();
  slow.resolve();
  await expect.element(active('two.md')).toBeInTheDocument();
  // Lets a full turn of the event loop pass, so that a late continuation of the move to one.md
  // would have run and shown itself in the selection.
  await new Promise((resolve) => setTimeout(resolve));
  expect(selected()).toEqual(['two.md']);
});

test('a host adds to the rows of the tree what it can do with them', async () => {
  const opened = vi.fn<(path: string | null) => void>();
  render(
    <div style={{ display: 'flex', height: 400 }}>
      <DataWorkspace
        workspace={workspace}
        dataPort={port}
        capabilities={{ accessPoints: true }}
        onAccess={opened}
        explorerRootActionSlot={({ tree }) => <button>Sort {tree.length}</button>}
        explorerNodeActionSlot={(_state, { name }) =>
          name === 'one.md' ? <button>Pin {name}</button> : null
        }
        explorerFolderActionSlot={(_state, { name }) => <button>Add to {name}</button>}
        mainSlot="Nothing"
      />
    </div>,
  );
  // The root slot receives the tree of top-level nodes: docs and three files make 4.
  await expect.element(page.getByRole('button', { name: 'Sort 4' })).toBeVisible();
  await row('docs').click();
  await expect.element(page.getByRole('button', { name: 'Add to docs' })).toBeVisible();
  await row('one.md').hover();
  await expect.element(page.getByRole('button', { name: 'Pin one.md' })).toBeVisible();
  // The click on docs made it the current folder, and hovering over one.md does not change that,
  // so the access callback is given docs.
  await page.getByRole('button', { name: 'Manage access' }).click();
  expect(opened).toHaveBeenCalledWith('docs');
});

test('keys on the line beside the tree change its width, and close it where the host allows that', async () => {
  // One spy takes both widths and the collapsed flag, so the flattened calls also show the order
  // between the two callbacks.
  const resized = vi.fn<(change: number | boolean) => void>();
  const handle = createRef<HTMLDivElement>();
  // Passing undefined for the collapse callback is how a host disallows closing by key. The rest
  // stays equal between both drawings.
  const draw = (closes: boolean) => (
    <DataWorkspace
      workspace={workspace}
      dataPort={port}
      resizableExplorer
      defaultExplorerWidth={245}
      explorerResizeHandleRef={handle}
      onExplorerWidthChange={resized}
      onExplorerCollapsedChange={closes ? resized : undefined}
      mainSlot="Nothing"
    />
  );
  const redraw = render(draw(false));
  // Keys reach the handle only while it has focus. It is not focused again after the redraw, so
  // the redraw must keep the same element.
  handle.current!.focus();
  await userEvent.keyboard('{Shift>}{ArrowRight}{/Shift}{ArrowLeft}{End}{Home}{ArrowLeft}');
  // From 245, Shift with the right arrow adds 24 to give 269, and a plain left arrow takes 12 to
  // give 257. End goes to the maximum of 520, Home to the minimum of 240, and one more step left
  // is held at 240.
  expect(resized.mock.calls.flat()).toEqual([269, 257, 520, 240, 240]);
  resized.mockClear();
  redraw(draw(true));
  await userEvent.keyboard('{ArrowLeft}');
  // At the minimum the same key now reports the unchanged width first and then the collapse.
  expect(resized.mock.calls.flat()).toEqual([240, true]);
});

test('a host can show a document without reading it', async () => {
  // The promise never settles, so the test counts the request alone and does not depend on a
  // loaded document.
  const readFile = vi.fn<NonNullable<DataPort['readFile']>>(() => new Promise(() => {}));
  const draw = (loadActiveFileSource: boolean) => (
    <DataWorkspace
      workspace={workspace}
      dataPort={reading}
      defaultActivePath="one.md"
      loadActiveFileSource={loadActiveFileSource}
    />
  );
  // draw() refers to this constant before its declaration, which works because draw() is first
  // called afterwards.
  const reading = { ...port, readFile };
  const redraw = render(draw(false));
  // Without its source the document still gets an editor, but a read-only one.
  await expect.element(page.getByRole('textbox')).toHaveAttribute('aria-readonly', 'true');
  expect(readFile).not.toHaveBeenCalled();
  redraw(draw(true));
  await vi.waitFor(() => expect(readFile).toHaveBeenCalledOnce());
});

test('links lead to documents, also in folders that nobody has opened', async () => {
  // Two levels of folders, one of them empty, so that finding a document or ruling it out takes
  // more than the root listing.
  const inDocs: Record<string, readonly DataNode[]> = {
    docs: [describe('docs/more', 'folder'), describe('docs/old', 'folder'), describe('docs/inside.md')],
    'docs/more': [describe('docs/more/deep.md')],
    'docs/old': [],
  };
  const listChildren = async (folder: string | null) =>
    folder === null ? port.listChildren(folder) : inDocs[folder]!;
  // Answers for the first requested folder alone, even when several are asked for. The caller has
  // to ask again for the others.
  const listFolders: DataPort['listFolders'] = async ([first]) => [
    { entries: await listChildren(first!), moreFollow: false },
  ];
  const { state } = await open(undefined, { listChildren, listFolders });
  // Takes the link graph afresh for each link, because a graph from before a folder was read could
  // not resolve into it. The returned work is not awaited; the tests wait for the active document
  // instead.
  const follow = (target: string) => {
    const { linkGraph, linkCommands } = state().markdownEnvironment;
    void linkCommands.openWikiLink!(linkGraph!.resolveWikiLink('one.md', target), 'one.md');
  };
  follow('Two');
  await expect.element(active('two.md')).toBeInTheDocument();
  // Kept from before docs/inside.md is opened. The revision has to grow once more of the tree is
  // known, as that is what tells users of the graph to resolve again.
  const { revision } = state().markdownEnvironment.linkGraph!;
  follow('docs/inside');
  await expect.element(active('docs/inside.md')).toBeInTheDocument();
  expect(state().markdownEnvironment.linkGraph!.revision).toBeGreaterThan(revision);

  follow('deep');
  await expect.element(active('docs/more/deep.md')).toBeInTheDocument();
  const resolveNowhere = () => state().markdownEnvironment.linkGraph!.resolveWikiLink('one.md', 'nowhere');
  // Finding deep.md did not require reading everything, so an unknown target still names folders
  // in which it might be.
  expect(resolveNowhere().unreadFolders).not.toEqual([]);
  follow('nowhere');
  // Following a link with no target reads on until no folder is left, and only then is the
  // document known to be absent.
  await vi.waitFor(() => expect(resolveNowhere().unreadFolders).toEqual([]));

  const { documentNavigation } = state().viewerEnvironment;
  const reference = documentNavigation!.resolveReference('docs/inside.md', '[Three](../three.md)')!;
  void documentNavigation!.openReference(reference);
  await expect.element(active('three.md')).toBeInTheDocument();
});

test('a picture that changes gets another address, and keeps its place in the document', async () => {
  // Each call makes a new address, blob:1 and then blob:2, so a repeated request can be told from
  // a reused result.
  let made = 0;
  const getFileUrl = vi.fn<NonNullable<DataPort['getFileUrl']>>(async () => `blob:${(made += 1)}`);
  const pictures = { ...port, getFileUrl };
  const { state } = await open(undefined, pictures);
  const { assetUrlResolver } = state().markdownEnvironment;
  // The source is resolved against the folder of the document: from docs one step up is the root,
  // %20 becomes a space and the query is dropped, which leaves "my rose.png".
  const picture = await assetUrlResolver!('docs/inside.md', '../my%20rose.png?raw');
  // Narrows the result to the object form, the one with a current url and a subscription.
  if (picture === null || typeof picture === 'string') throw new Error('There is no picture.');
  expect(getFileUrl).toHaveBeenCalledWith('my rose.png', { purpose: 'markdown-asset' });
  const seen = vi.fn<(url: string | null) => void>();
  picture.subscribe!(seen);
  const change = createWorkspaceContentChange({ paths: ['my rose.png'] });
  // The identity comes from the port in the state, which is the one the workspace hands to its
  // preview.
  invalidateDocumentInputs(getEditorStorageIdentity(state().dataPort), change);
  await vi.waitFor(() => expect(seen).toHaveBeenCalledWith('blob:2'));
  // The same object now carries the new address, so its holder needs no second resolution.
  expect(picture.url).toBe('blob:2');
  // The first climbs above the root, since docs is just one level deep; the second is a web
  // address and the third a mere fragment. None names a file of the workspace.
  for (const outside of ['../../rose.png', 'https://example.org/rose.png', '#rose']) {
    expect(await assetUrlResolver!('docs/inside.md', outside)).toBeNull();
  }
});

test('documents are read for their links when somebody asks who links where, and again when they are saved', async () => {
  const readFile = vi.fn<NonNullable<DataPort['readFile']>>(async (path) => {
    const content = path === 'one.md' ? '[[two]]' : '';
    return { path, name: path, type: 'markdown', content, version: null };
  });
  const { state } = await open(undefined, { ...port, readFile });
  const linksTo = (path: string) =>
    state().markdownEnvironment.linkGraph!.getBacklinks!(path).map(({ sourcePath }) => sourcePath);
  expect(readFile).not.toHaveBeenCalled();
  // The first question is answered at once with what is known, which is nothing, and it also sets
  // off the reading. Later questions see the result.
  expect(linksTo('two.md')).toEqual([]);
  await vi.waitFor(() => expect(linksTo('two.md')).toEqual(['one.md']));
  const storage = getEditorStorageIdentity(state().dataPort);
  // Storage still returns empty text for three.md, so its link can only come from the content told
  // here.
  tellOfSavedDocument(storage, { documentId: 'three.md', content: '[[two]]' } as DocumentPersistedCommit);
  await vi.waitFor(() => expect(linksTo('two.md')).toEqual(['one.md', 'three.md']));
});
