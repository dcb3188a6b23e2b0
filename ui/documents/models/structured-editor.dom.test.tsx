/*
 * Checks that what a user does in an open document outlives the component that shows it. Two small
 * components are drawn inside a boundary, taken out by drawing null in their place, and drawn
 * anew; the second drawing has to go on where the first one ended. Counter edits through the
 * document model, so its text goes on to `persist`, while Pages keeps view state alone.
 */
import type { ReactNode } from 'react';
import { expect, test, vi } from 'vitest';
import type { DocumentPersistencePort } from '../../core/document-persistence.ts';
import { createTextStorage, openText } from '../../fixtures/open-text.ts';
import { render } from '../../fixtures/render.tsx';
import { DocumentSessionBoundary } from '../editing/document-session-boundary.tsx';
import { OpenDocumentBoundary } from '../open-document-context.tsx';
import { useRetainedEditorViewState } from './use-retained-editor-view-state.ts';
import { useStructuredDocumentModel } from './use-structured-document-model.ts';

/** A document that is a number, and grows with every click. */
function Counter(): ReactNode {
  const { state, edit, onHistoryKeyDown } = useStructuredDocumentModel({
    kind: 'counter',
    documentId: 'a.count',
    content: '1',
    canEdit: true,
    parse: (text) => ({ document: Number(text), error: null }),
    serialize: String,
  });
  const [zoom, setZoom, restored] = useRetainedEditorViewState('counter:zoom', 1);
  const grow = (): void => {
    edit((count) => count + 1);
    // The zoom is no part of the document, so undo leaves it alone: later the count goes from 2 to
    // 1 and back while the zoom stays 2.
    setZoom(zoom + 1);
  };
  return (
    <button type="button" onClick={grow} onKeyDown={onHistoryKeyDown}>
      {`${state.document}, zoom ${zoom}${restored ? ', again' : ''}`}
    </button>
  );
}

test('a structured editor saves its edits, and finds its history and its view again', async () => {
  const persist = vi.fn<DocumentPersistencePort['persist']>(async ({ content }) => ({
    ok: true,
    version: content,
  }));
  const { document: counted } = await openText(createTextStorage('1', persist), 'a.count');
  const draw = (editor: ReactNode): ReactNode => (
    <DocumentSessionBoundary document={counted} saveMode="auto">
      {editor}
    </DocumentSessionBoundary>
  );
  const counter = () => document.querySelector('button')!;
  // React listens at the root of its tree, so a key event made by hand reaches `onKeyDown` only if
  // it bubbles.
  const press = (key: string, shiftKey = false) =>
    counter().dispatchEvent(new KeyboardEvent('keydown', { key, shiftKey, ctrlKey: true, bubbles: true }));
  const saved = () => persist.mock.calls.map(([{ content }]) => content);

  const redraw = render(draw(<Counter />));
  counter().click();
  await vi.waitFor(() => expect(saved()).toEqual(['2']));
  redraw(draw(null));
  redraw(draw(<Counter />));
  // A counter that started afresh would parse `content` and show 1 with zoom 1.
  expect(counter().textContent).toBe('2, zoom 2, again');
  press('z');
  // An undo is saved like an edit: it adds a call with the older text.
  await vi.waitFor(() => expect(saved()).toEqual(['2', '1']));
  press('Z', true);
  await vi.waitFor(() => expect(saved()).toEqual(['2', '1', '2']));
  expect(counter().textContent).toBe('2, zoom 2, again');
});

function Pages(): ReactNode {
  const [page, setPage] = useRetainedEditorViewState('pages:page', 1);
  return <button type="button" onClick={() => setPage(page + 1)}>{`page ${page}`}</button>;
}

test('a view that edits no text is found again, too', async () => {
  const { document: shown } = await openText(createTextStorage('', vi.fn()), 'a.pages');
  // There is no session around this view; the open document alone has to be enough to keep the
  // page.
  const draw = (view: ReactNode) => <OpenDocumentBoundary document={shown}>{view}</OpenDocumentBoundary>;
  const redraw = render(draw(<Pages />));
  document.querySelector('button')!.click();
  await vi.waitFor(() => expect(document.body.textContent).toBe('page 2'));
  redraw(draw(null));
  redraw(draw(<Pages />));
  expect(document.body.textContent).toBe('page 2');
});
