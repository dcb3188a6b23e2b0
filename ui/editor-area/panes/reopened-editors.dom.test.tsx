import { expect, onTestFinished, test, vi } from 'vitest';
import { getEditorPanes } from './editor-pane-layout.ts';
import { EMPTY_EDITOR_WORKBENCH, openDocument } from './editor-workbench-state.ts';
import { hideWhatStopsWindow } from './reopened-editors.ts';

test('what has stopped the window while it was shown again is out of sight the next time', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const timeOrigin = vi.spyOn(performance, 'timeOrigin', 'get');
  const stored = openDocument(EMPTY_EDITOR_WORKBENCH, 'a.md', 'a.md');
  const isShownIn = (page: number, folder = 'garden') => {
    timeOrigin.mockReturnValue(page);
    const { group, layout } = hideWhatStopsWindow(stored, folder);
    expect(group.editors).toHaveLength(1);
    return getEditorPanes(layout)[0]!.editorId !== null;
  };
  expect([isShownIn(1), isShownIn(1)]).toEqual([true, true]);
  vi.clearAllTimers(); // as when the page stands still
  expect([isShownIn(2), isShownIn(2), isShownIn(2, 'kitchen')]).toEqual([false, false, true]);
  vi.runAllTimers();
  expect(isShownIn(3)).toBe(true);
  dispatchEvent(new Event('pagehide'));
  expect(isShownIn(4)).toBe(true);
});
