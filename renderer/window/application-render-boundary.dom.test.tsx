/*
 * Checks both halves of the failure path in a simulated DOM: that the boundary logs a fault and
 * shows the message, and that the message's button warns when saving fails. Both tests render
 * through `flushSync`, so the elements can be looked up on the next line.
 */
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { createTextStorage, openText } from '#ui/fixtures/open-text.ts';
import { ApplicationFailure } from './application-failure.tsx';
import { ApplicationRenderBoundary } from './application-render-boundary.tsx';

test('a fault in the shell is logged, and a message takes the place of the empty window', () => {
  // Records the call for the check below and keeps the expected error out of the test output.
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const fault = new Error('The list has no rows.');
  function Shell(): never {
    throw fault;
  }
  const place = document.createElement('div');
  const root = createRoot(place);
  flushSync(() =>
    root.render(
      <ApplicationRenderBoundary
        title="Title"
        description="Description"
        refreshLabel="Reload"
        unsavedWarning="Unsaved"
      >
        <Shell />
      </ApplicationRenderBoundary>,
    ),
  );

  const fallback = place.querySelector('main.application-render-fallback[role="alert"]');
  expect([...fallback!.children].map(({ tagName, textContent }) => `${tagName} ${textContent}`)).toEqual([
    'svg ',
    'STRONG Title',
    'P Description',
    'BUTTON Reload',
  ]);
  expect(log).toHaveBeenCalledWith(
    'MarroVek application render failed',
    fault,
    expect.stringContaining('Shell'),
  );
  root.unmount();
});

test('a reload that would lose what was typed is not made without a warning', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { session } = await openText(createTextStorage('', vi.fn()), 'a.txt');
  // One session that cannot be written is enough to make the save before the reload fail.
  vi.spyOn(session, 'flushCurrent').mockRejectedValue(new Error('The disk is full.'));
  const place = document.createElement('div');
  const texts = { title: 'Title', description: 'Description', refreshLabel: 'Reload' };
  flushSync(() => createRoot(place).render(<ApplicationFailure {...texts} unsavedWarning="Unsaved" />));

  // React listens at the root container, so the event has to bubble to reach `onClick`.
  place.querySelector('button')!.dispatchEvent(new MouseEvent('click', { bubbles: true }));
  // The warning appears only after the rejected save has been handled, hence the wait.
  await vi.waitFor(() => expect(place.querySelector('p')!.textContent).toBe('Unsaved'));
});
