/*
 * Plays the life of three pages against a stubbed focus and fake timers, and counts how often a
 * new page is asked for.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { TextViewDocumentModel } from '../../../documents/models/text-view-document-model.ts';
import { createPageSuccession } from './page-succession.ts';
import type { HtmlVisualSession } from './visual-session.ts';

test('whoever wrote on a page, and looks at it from another window, sees also the last of several changes', () => {
  vi.useFakeTimers();
  const hasFocus = vi.fn(() => false);
  vi.stubGlobal('document', { hasFocus });
  onTestFinished(() => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
  });
  const model = new TextViewDocumentModel('<p>Boats</p>');
  const makeNext = vi.fn();
  const succession = createPageSuccession(makeNext);
  const make = () => {
    succession.begin();
    return succession.read(model, 'page.html');
  };
  const showAndWrite = (page: HtmlVisualSession): void => {
    expect(succession.noteMade(page)).toBe(true);
    succession.takePlace();
    succession.noteSeen(page);
    const id = page.findAt(0)!;
    succession.noteWriting(page, { session: page, id, join() {}, findCaret: () => 5 });
  };
  showAndWrite(make());

  model.replaceContent('<p>Boats</p><p>Oars</p>');
  const next = make();
  // Too late for the second page, which has read its text, and no other is asked for while that
  // one is being made.
  model.replaceContent('<p>Boats</p><p>Sails</p>');
  showAndWrite(next);
  vi.runAllTimers();
  // Once at the change to Oars, and once by the timer, after the second page was seen but outdated
  // by Sails.
  expect(makeNext).toHaveBeenCalledTimes(2);

  const last = make();
  hasFocus.mockReturnValue(true); // whoever is back by now writes on
  expect(succession.noteMade(last)).toBe(false);
});
