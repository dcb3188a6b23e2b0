import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test } from 'vitest';
import type { DataNode } from '#ui/core/data-node.ts';
import type { EditorWorkbench } from '#ui/editor-area/panes/use-editor-workbench.ts';
import { useActiveEntry } from './use-active-entry.ts';

const [plan, menu, shed] = (['file', 'file', 'folder'] as const).map((type, index): DataNode => ({
  id: `${index}`,
  path: `${index}`,
  name: `${index}`,
  type,
})) as [DataNode, DataNode, DataNode];

/** A window whose documents of the last time come back with `restore`. */
function showWindow() {
  // Set anew by each render. The tests get a function and not the value, since a value kept from
  // an earlier render would be stale.
  let entry!: ReturnType<typeof useActiveEntry>;
  let editors = { hydrated: false, activePath: null as string | null };
  const root = createRoot(document.createElement('div'));
  const show = (activePath: string) => {
    editors = { hydrated: true, activePath };
    // Synchronous, so that `entry` is already the new one when `show` returns.
    flushSync(() => root.render(<Window {...editors} />));
  };
  function Window(shown: typeof editors) {
    const openDocument = ({ path }: DataNode) => show(path);
    // The cast hides that only three members exist. If the hook comes to read another one, it has
    // to be added here.
    entry = useActiveEntry({ ...shown, openDocument } as unknown as EditorWorkbench);
    return null;
  }
  flushSync(() => root.render(<Window {...editors} />));
  onTestFinished(() => root.unmount());
  return { entry: () => entry, restore: show };
}

test('a folder that was chosen before the documents of the last time are back stays selected', () => {
  const { entry, restore } = showWindow();
  flushSync(() => entry().open(shed.path, shed));
  // The first document to come back, path 0, does not replace the folder with path 2. Only the
  // next change of document does.
  restore(plan.path);
  expect(entry().activePath).toBe(shed.path);
  restore(menu.path); // somebody has gone to another document
  expect(entry().activePath).toBe(menu.path);
});

test.each([
  ['searched for', () => Promise.resolve(menu)],
  ['clicked on', null],
])('what was %s last is shown, although an earlier search ends after that', async (_, search) => {
  const { entry } = showWindow();
  const early = Promise.withResolvers<DataNode>();
  const isFound = entry().openFound(early.promise);
  if (search) await entry().openFound(search());
  else entry().open(menu.path, menu);
  // The older search ends last and finds path 0. It still reports success, but the later choice,
  // path 1, stays active.
  early.resolve(plan);
  expect(await isFound).toBe(true);
  expect(entry().activePath).toBe(menu.path);
});
