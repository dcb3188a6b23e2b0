/*
 * Mounts the frame over a mocked storage and follows one edit from the fallback textarea through
 * the open document to storage, then on to the live view.
 */
import { expect, test, vi } from 'vitest';
import type { DocumentPersistencePort } from '../../core/document-persistence.ts';
import { DocumentSessionBoundary } from '../../documents/editing/document-session-boundary.tsx';
import { createTextStorage, openText } from '../../fixtures/open-text.ts';
import { render } from '../../fixtures/render.tsx';
import { TextEditorFrame } from './text-editor-frame.tsx';

test('a document whose viewer has no source view is edited in a plain field, line endings and all', async () => {
  const persist = vi.fn<DocumentPersistencePort['persist']>(async () => ({ ok: true, version: 'v2' }));
  const content = 'one\r\ntwo\nthree\r\n';
  const { document: table } = await openText(createTextStorage(content, persist), 'a.csv');
  render(
    <DocumentSessionBoundary document={table} saveMode="auto">
      <TextEditorFrame
        documentId="a.csv"
        content={content}
        nodeName="a.csv"
        defaultMode="source"
        canEdit
        hideSourceView={false}
        renderLive={(text) => <output>{text}</output>}
      />
    </DocumentSessionBoundary>,
  );
  const field = document.querySelector('textarea')!;
  // A textarea gives its value with bare line feeds, so this text alone cannot tell which lines
  // ended in CRLF.
  expect(field.value).toBe('one\ntwo\nthree\n');
  // What the browser does when somebody types.
  Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')!.set!.call(
    field,
    '1\ntwo\nthree\n',
  );
  // The prototype's setter goes past the value that React tracks on the element, so React takes
  // this event for a change.
  field.dispatchEvent(new Event('input', { bubbles: true }));
  await vi.waitFor(() => expect(persist).toHaveBeenCalledOnce());
  // The edited first line keeps its CRLF, and the second its bare line feed.
  expect(persist.mock.calls[0]![0].content).toBe('1\r\ntwo\nthree\r\n');

  // The toggle puts the live button first.
  document.querySelector<HTMLElement>('.editor-mode-toggle > button')!.click();
  await vi.waitFor(() => expect(document.querySelector('output')?.textContent).toBe('1\r\ntwo\nthree\r\n'));
});
