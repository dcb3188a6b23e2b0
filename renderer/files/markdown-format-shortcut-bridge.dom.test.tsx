/*
 * Checks both directions of the bridge with a faked main process: focus reports that go out, and
 * format commands that come in as window events. Events are dispatched synchronously, so the
 * results can be compared without waiting.
 */
import { expect, test, vi } from 'vitest';
import {
  MARKDOWN_FORMAT_ACTIVE_EVENT,
  MARKDOWN_FORMAT_SHORTCUT_EVENT,
} from '#ui/viewers/markdown/markdown-format-events.ts';
import { bindMarkdownFormatShortcutBridge } from './markdown-format-shortcut-bridge.ts';

test('tells the main process exactly while an editor has the focus', () => {
  const sent: boolean[] = [];
  const unbind = bindMarkdownFormatShortcutBridge({
    setMarkdownFormatShortcutsActive: ({ active }) => void sent.push(active),
    onMarkdownFormatShortcut: () => () => {},
  });
  // Nothing but a literal true counts as active, so 1 and a missing detail both report false.
  for (const detail of [{ active: true }, { active: 1 }, null]) {
    dispatchEvent(new CustomEvent(MARKDOWN_FORMAT_ACTIVE_EVENT, { detail }));
  }
  // A plain Event is no CustomEvent and reports false as well.
  dispatchEvent(new Event(MARKDOWN_FORMAT_ACTIVE_EVENT));
  unbind();
  dispatchEvent(new CustomEvent(MARKDOWN_FORMAT_ACTIVE_EVENT, { detail: { active: true } }));
  // Binding sends the first false, the four events send the next four values, and unbinding sends
  // the last. The event after that adds nothing.
  expect(sent).toEqual([false, true, false, false, false, false]);
});

test('hands on format commands and nothing else', () => {
  let press: ((shortcut: { type: string }) => void) | undefined;
  const unsubscribe = vi.fn();
  const applied: unknown[] = [];
  addEventListener(MARKDOWN_FORMAT_SHORTCUT_EVENT, (event) => applied.push((event as CustomEvent).detail));
  const unbind = bindMarkdownFormatShortcutBridge({
    setMarkdownFormatShortcutsActive() {},
    onMarkdownFormatShortcut(listener) {
      press = listener;
      return unsubscribe;
    },
  });
  for (const type of ['strong', 'code', 'strike']) press?.({ type });
  unbind();
  // 'code' is no format command here and is dropped.
  expect(applied).toEqual([{ type: 'strong' }, { type: 'strike' }]);
  expect(unsubscribe).toHaveBeenCalledOnce();
});
