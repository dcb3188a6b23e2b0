/*
 * Mounts the surface host with children that hand their onSurfaceReady to the test, which then
 * decides when each document is ready. The checks cover which document is shown meanwhile and
 * where the focus goes. Each call is wrapped in flushSync, so that React has updated the page
 * before the next line looks at it.
 */
import type { ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { expect, test } from 'vitest';
import type { ViewerSurfacePreparation } from '#shared/documents/viewers/preset-viewer-contract.ts';
import { render } from '../../fixtures/render.tsx';
import { DocumentSurfaceHost, useDocumentSurfaceState } from './document-surface-host.tsx';

test('a document leaves the screen when the next one is ready, or has to be seen', () => {
  const ready = new Map<string, () => void>();
  function Name({ name }: { readonly name: string }): ReactNode {
    const state = useDocumentSurfaceState();
    return <p>{`${name} ${state}`}</p>;
  }
  const draw = (name: string, surfacePreparation: ViewerSurfacePreparation = 'hidden-safe') => (
    <DocumentSurfaceHost
      surfaceKey={name}
      surfacePreparation={surfacePreparation}
      pendingIndicator="wait"
      pendingLabel="Loading"
    >
      {({ onSurfaceReady }) => {
        ready.set(name, onSurfaceReady);
        return <Name name={name} />;
      }}
    </DocumentSurfaceHost>
  );
  // Texts are joined without a gap: "a committedb staging" is the old document still shown and the
  // new one being prepared.
  const shown = () => document.querySelector('.document-surface-host')!.textContent;
  const show = render(draw('a'));
  flushSync(() => ready.get('a')!());
  const first = document.querySelector('p');

  show(draw('b'));
  expect(shown()).toBe('a committedb staging');
  show(draw('a'));
  // Going back to a has dropped b, so its old callback must not bring it in.
  flushSync(() => ready.get('b')!()); // too late
  expect(shown()).toBe('a committed');
  // The same element, so a stayed mounted and was not built anew.
  expect(document.querySelector('p')).toBe(first);

  show(draw('c'));
  flushSync(() => ready.get('c')!());
  expect(shown()).toBe('c committed');

  // This one cannot be prepared out of sight: c goes at once, and the indicator stands beside d
  // until it is ready.
  show(draw('d', 'requires-visible'));
  expect(shown()).toBe('d committedwait');
  flushSync(() => ready.get('d')!());
  expect(shown()).toBe('d committed');
});

// The last column is the element that gets the focus: a picture takes no typing, so a DIV of the
// committed surface has it.
test.each([
  ['a text', <p contentEditable="true" suppressContentEditableWarning key="a" />, 'P'],
  ['a table', <textarea key="b" />, 'TEXTAREA'],
  ['a picture', <img alt="" key="c" />, 'DIV'],
])('whoever waits for %s has the focus in it once it is there', (_, document_, name) => {
  let makeReady!: () => void;
  render(
    <DocumentSurfaceHost surfaceKey="a" pendingLabel="Loading">
      {({ onSurfaceReady }) => {
        makeReady = onSurfaceReady;
        return document_;
      }}
    </DocumentSurfaceHost>,
  );
  document.querySelector<HTMLElement>('[aria-label="Loading"]')!.focus();
  flushSync(makeReady);
  const focused = document.activeElement!;
  expect([focused.tagName, focused.closest('.is-committed') !== null]).toEqual([name, true]);
});

test('what is typed after a click where the first document still loads goes into it', () => {
  let makeReady!: () => void;
  const draw = (document_: ReactNode) => (
    <DocumentSurfaceHost surfaceKey="a" pendingLabel="Loading">
      {({ onSurfaceReady }) => {
        makeReady = onSurfaceReady;
        return document_;
      }}
    </DocumentSurfaceHost>
  );
  const show = render(draw(<p>wait</p>));
  // A dispatched event does not move the focus as a real click would, so it is the host that puts
  // it on the loading element.
  document.querySelector('p')!.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }));
  expect(document.activeElement!.ariaLabel).toBe('Loading');

  show(draw(<textarea />));
  flushSync(makeReady);
  expect(document.activeElement).toBe(document.querySelector('.is-committed textarea'));
});
