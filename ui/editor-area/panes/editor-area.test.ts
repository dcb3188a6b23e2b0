/*
 * Checks the state functions of the editor area on three levels: the group of open editors, the
 * layout of panes, and the workbench that joins both. The functions return the next state, so a
 * test can try several continuations from one and the same state. Two helpers turn a state into a
 * short string, which the expectations compare.
 */
import { expect, test } from 'vitest';
import { createWorkspaceResourceUri, createWorkspaceRootUri } from '../../core/resource-uri.ts';
import {
  activateEditor,
  closeEditor,
  closeEditorsUnderResource,
  createEditorInput,
  EMPTY_EDITOR_GROUP,
  openEditor,
  readStoredGroup,
  rebaseEditorResources,
  type EditorGroupState,
  type EditorResourceReference,
} from './editor-group.ts';
import {
  createEditorPaneLayout,
  getEditorPanes,
  moveEditorPane,
  parseEditorPaneLayoutState,
  splitEditorPane,
  type EditorPaneLayoutNode,
} from './editor-pane-layout.ts';
import {
  close,
  EMPTY_EDITOR_WORKBENCH,
  filterAdmittedEditors,
  openDocument,
  openDocumentAtPaneEdge,
  parseEditorWorkbenchState,
  rebaseResource,
  type EditorWorkbenchState,
} from './editor-workbench-state.ts';

const root = createWorkspaceRootUri('garden');
const other = createWorkspaceRootUri('kitchen');
const inGarden = (resourcePath: string) => ({ rootUri: root, resourcePath });

/** Opens each reference at the end, the last one active. */
function groupOf(...references: readonly EditorResourceReference[]): EditorGroupState {
  // An opened editor becomes active and the next one comes behind it, so the references keep their
  // order.
  return references.reduce<EditorGroupState>(
    (group, reference) => openEditor(group, createEditorInput(reference)),
    EMPTY_EDITOR_GROUP,
  );
}
const labels = ({ editors }: EditorGroupState): string => editors.map(({ label }) => label).join(' ');
/** The panes' editors from left to right; a dot is an empty pane, the active pane has a star. */
const shown = ({ group, layout }: EditorWorkbenchState): string =>
  getEditorPanes(layout)
    .map(({ id, editorId }) => {
      // An empty pane has no editor id, and an id without an open editor would show as a dot as
      // well.
      const label = group.editors.find((editor) => editor.id === editorId)?.label ?? '.';
      return id === layout.activePaneId ? `${label}*` : label;
    })
    .join(' ');

test('a new editor comes behind the active one, and a closed one gives way to the one used before', () => {
  // With "a" active again, "d" lands between "a" and "b" and not at the end. Its reference "./d/"
  // is also cleaned up to "d".
  const first = activateEditor(groupOf('a', 'b', 'c'), 'a');
  const opened = openEditor(first, createEditorInput('./d/'));
  expect(labels(opened)).toBe('a d b c');
  expect(closeEditor(opened, 'd').activeEditorId).toBe('a');
  expect(openEditor(first, createEditorInput('e'), { preserveFocus: true }).activeEditorId).toBe('a');
  // No order of use is stored here, so closing "x" has to settle on "y" without one.
  const editors = [{ resource: 'x' }, { resource: 'y' }, { resource: 'z' }];
  const { group: neverUsed } = readStoredGroup({ editors }, null);
  expect(closeEditor(neverUsed, 'x').activeEditorId).toBe('y');
});

test('a folder that moves takes its editors along, and only these', () => {
  // "a/bb.md" begins with the letters "a/b" but isn't in that folder, and the third editor has the
  // same path under another root. Both must stay as they are.
  const group = groupOf(inGarden('a/b/x.md'), inGarden('a/bb.md'), {
    rootUri: other,
    resourcePath: 'a/b/x.md',
  });
  const moved = rebaseEditorResources(group, inGarden('a/b'), 'a/c');
  expect(moved.editors.map(({ resource }) => resource)).toEqual(['a/c/x.md', 'a/bb.md', 'a/b/x.md']);
  // The list of used editors has to follow the move, or it would name an editor that is no longer
  // there.
  expect(moved.mostRecentlyUsed).toContain(moved.editors[0]!.id);
  expect(labels(rebaseEditorResources(group, inGarden('a/bb.md'), 'a/d.md'))).toBe('x.md d.md x.md');
  expect(() => rebaseEditorResources(group, inGarden('a'), { rootUri: other, resourcePath: 'a' })).toThrow(
    'cannot cross',
  );
  expect(labels(closeEditorsUnderResource(group, root))).toBe('x.md');
});

test('a renamed document shows its name as people write it', () => {
  // The host path is built as a URI, while the label has to keep the umlaut and the space as
  // written.
  const at = (resourcePath: string) => ({
    ...inGarden(resourcePath),
    hostPath: createWorkspaceResourceUri(root, resourcePath),
  });
  expect(labels(rebaseEditorResources(groupOf(at('essay.md')), at('essay.md'), at('Über uns.md')))).toBe(
    'Über uns.md',
  );
});

test('panes split, move and keep their ids apart', () => {
  // The new pane gets the next free number and, with "first", stands before the one that was
  // split.
  const two = splitEditorPane(createEditorPaneLayout('a'), 'editor-pane-1', 'horizontal', {
    placement: 'first',
  });
  expect(getEditorPanes(two).map(({ id }) => id)).toEqual(['editor-pane-2', 'editor-pane-1']);
  // Pane 1 already stands behind pane 2, so the move changes nothing in the tree and the same root
  // object comes back. Only the object's identity shows that, hence toBe.
  const back = moveEditorPane(two, 'editor-pane-1', 'editor-pane-2', 'horizontal');
  expect(back.root).toBe(two.root);
  expect(back.activePaneId).toBe('editor-pane-1');
});

test('a document shows in one pane at most, however its neighbours close', () => {
  let state = openDocument(EMPTY_EDITOR_WORKBENCH, 'a', 'a');
  state = openDocumentAtPaneEdge(state, 'b', 'b', 'editor-pane-1', 'horizontal', 'second');
  expect(shown(state)).toBe('a b*');
  expect(shown(openDocument(state, 'a', 'a'))).toBe('a* b');
  // The pane of "a" stays empty, because the one document left is already shown beside it.
  expect(shown(close(state, 'a'))).toBe('. b*');
  // "c" replaces "b" in the active pane, but "b" stays open in the group. It can therefore fill
  // the left pane when "a" closes.
  const third = openDocument(state, 'c', 'c');
  expect(shown(close(third, 'a'))).toBe('b c*');
  expect(shown(openDocument(third, 'b', 'b'))).toBe('a b*');
});

test('a document that moves to where a vanished one is open takes its place', () => {
  let state = openDocument(EMPTY_EDITOR_WORKBENCH, inGarden('old.png'), 'old.png');
  const edge = ['editor-pane-1', 'horizontal', 'second'] as const;
  state = openDocumentAtPaneEdge(state, inGarden('new.png'), 'new.png', ...edge);
  // Both editors now have one path. A single one remains, in the pane of the moved document, and
  // the other pane is left empty but active.
  state = rebaseResource(state, inGarden('old.png'), inGarden('new.png'));
  expect(labels(state.group)).toBe('new.png');
  expect(shown(state)).toBe('new.png .*');
});

test('documents that nobody has shown for long are no longer open', () => {
  // Of 60 documents, "9" to "59" remain: the one shown and the 50 opened before it.
  const names = Array.from({ length: 60 }, (_, number) => `${number}`);
  const state = names.reduce((before, name) => openDocument(before, name, name), EMPTY_EDITOR_WORKBENCH);
  expect(state.group.editors.map(({ label }) => label)).toEqual(names.slice(-51));
  expect(shown(state)).toBe('59*');
});

test('a stored area comes back without what is gone, and with what cannot be reached now', async () => {
  let state = openDocument(EMPTY_EDITOR_WORKBENCH, inGarden('notes/a.md'), 'a.md');
  state = openDocumentAtPaneEdge(
    state,
    inGarden('notes/b.md'),
    'b.md',
    'editor-pane-1',
    'vertical',
    'second',
  );
  // The folder moves before the state is stored, so the restored paths have to begin with "texts".
  const stored = JSON.stringify(rebaseResource(state, inGarden('notes'), 'texts'));
  const restored = parseEditorWorkbenchState(stored, root);
  expect(shown(restored)).toBe('a.md b.md*');
  // Null means that the document is gone, and its editor is dropped. An error leaves the question
  // open, so "a.md" is kept.
  const admitted = await filterAdmittedEditors(restored, async (path) => {
    if (path === 'texts/b.md') return null;
    throw new Error('The drive is away.');
  });
  expect(shown(admitted)).toBe('a.md .*');
});

test('a stored layout nested too deep, or with one id twice, becomes a single pane', () => {
  const pane = (id: string): EditorPaneLayoutNode => ({ kind: 'pane', id, editorId: null });
  // Makes as many splits as the depth says, and one pane more. The ids differ on each level, so
  // nothing but the depth can be the reason for a refusal.
  const nested = (depth: number): EditorPaneLayoutNode => {
    if (depth === 0) return pane('deepest');
    const first = nested(depth - 1);
    return {
      kind: 'split',
      id: `s${depth}`,
      direction: 'vertical',
      ratio: 2,
      first,
      second: pane(`p${depth}`),
    };
  };
  const panesOf = (tree: unknown) =>
    getEditorPanes(parseEditorPaneLayoutState({ root: tree }, new Set(), 'a'));
  // Twelve nested splits are accepted with their 13 panes. One more level, and the whole tree
  // gives way to a single pane with the fallback editor "a".
  expect(panesOf(nested(12))).toHaveLength(13);
  expect(panesOf(nested(13))).toMatchObject([{ id: 'editor-pane-1', editorId: 'a' }]);
  // The first pane of nested(1) is "deepest" already, so this second one repeats its id.
  expect(panesOf({ ...nested(1), second: pane('deepest') })).toHaveLength(1);
});
