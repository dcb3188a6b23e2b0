/*
 * Runs the file preview in a real browser against folders that exist as plain records in memory. A
 * test opens such a folder, types or clicks as a user would, changes files behind the editor's
 * back, and then compares the record with what should have been stored. Reads can be held up and
 * writes made to fail, which brings out the states between two documents and after a failed save.
 * The last tests build their own ports or components for viewer packs and embedded pages.
 */
import { useEffect, useRef, useState, type ReactNode } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { EMPTY_VIEWER_PACK_SNAPSHOT } from '#shared/plug-ins/viewer-pack-records.ts';
import type { DocumentDataNode, ReadOnlyText } from '../../core/data-node.ts';
import type { DataPort } from '../../core/data-port.ts';
import { createWorkspaceContentChange } from '../../core/workspace-content-change.ts';
import { getEditorStorageIdentity } from '../../documents/inputs/editor-storage-identity.ts';
import { invalidateDocumentInputs } from '../../documents/open-documents.ts';
import { closeAllDocumentWorkingCopies } from '../../documents/moves/close-documents.ts';
import { withEditorDocumentOperations } from '../../documents/moves/document-resource-operations.ts';
import type { EditorSaveMode } from '../../documents/editing/document-session-types.ts';
import { render } from '../../fixtures/render.tsx';
import { stayInText } from '../../kit/controls/stay-in-text.ts';
import '../../kit/styles/index.css';
import { useViewerServices } from '../../viewers/viewer-services.tsx';
import { DocumentSurfaceReadinessBoundary } from './document-surface-readiness.tsx';
import { FilePreview } from './file-preview.tsx';
import { useVisibleFrameReadiness } from '../../viewers/surface/use-visible-frame-readiness.ts';

const SHOWN = {
  workspace: { id: 'garden', path: '/garden' },
  environment: {},
  markdownEnvironment: null,
  aiEditFile: null,
  viewerExtensionAdapter: null,
};
/**
 * Gives each folder a storage identity of its own, so that "a.txt" of one test isn't taken for the
 * open "a.txt" of another.
 */
let folders = 0;

/** What can't be edited may still be read; null is no text at all. */
type TestFile = string | ReadOnlyText | null;

/** A folder whose files are shown one at a time. */
function open(files: Record<string, TestFile>, saveMode: EditorSaveMode = 'auto') {
  const storageIdentity = `folder ${(folders += 1)}`;
  // Derived from the content alone: 'one' has the version 'of "one"', and gets the same one again
  // when it is put back.
  const versionOf = (file: TestFile) => `of ${JSON.stringify(file)}`;
  const node = (path: string): DocumentDataNode => ({ id: path, path, name: path, type: 'text' });
  // Holds up the reading of one path until the answer resolves. Tests change its fields with
  // Object.assign, because readFile keeps hold of this very object.
  const reading = { path: '', answer: Promise.resolve() };
  const port: DataPort = withEditorDocumentOperations({
    listChildren: async () => [],
    resolveNode: async (path) => (path in files ? node(path) : null),
    async readFile(path) {
      if (path === reading.path) await reading.answer;
      // Looked up after the wait, so a read that was held up gives what the file holds by then.
      const file = files[path];
      if (file === undefined) throw new Error('no such file');
      // Content is null for both kinds that can't be edited; just the read-only kind brings a text
      // along.
      const text =
        typeof file === 'string' ? { content: file } : { content: null, readOnlyText: file ?? undefined };
      return { path, name: path, type: 'text', ...text, version: versionOf(file) };
    },
    async createFile(path, content = '') {
      if (path in files) throw new Error('There is one.');
      files[path] = content;
    },
    // Moves the entry and nothing else. That unsaved text is stored beforehand has to come from
    // the operations wrapped around this port.
    async renameNode(from, to) {
      files[to] = files[from]!;
      delete files[from];
    },
    documentPersistence: {
      kind: 'local-fs',
      storageIdentity,
      async persist({ path, content, baseVersion }) {
        const current = files[path];
        // Covers a file that is gone as well as one that has become read-only or no text.
        if (typeof current !== 'string') return { ok: false, kind: 'not-found', message: 'no such file' };
        const version = versionOf(current);
        // With the base 'of "one"' and 'other' in the file by now, nothing is written, and the
        // caller gets 'other' with its version.
        if (version !== baseVersion) return { ok: false, kind: 'conflict', content: current, version };
        // Modules run in strict mode, so this throws when a test has made the property read-only,
        // and the save fails.
        files[path] = content;
        return { ok: true, version: versionOf(content) };
      },
    },
  });
  // Stands in until Files has been rendered and puts its own setter here.
  let show = (_path: string): void => {};
  function Files(): ReactNode {
    const [path, setPath] = useState(Object.keys(files)[0]!);
    show = setPath;
    return (
      <div style={{ display: 'flex', height: 400 }}>
        <FilePreview {...SHOWN} node={node(path)} dataPort={port} saveMode={saveMode} />
      </div>
    );
  }
  render(<Files />);
  return {
    files,
    port,
    reading,
    // Looks show up at the time of the call, so tests may take it out of the result early.
    show: (path: string) => show(path),
    // Undefined deletes the file, while null leaves one that holds no text.
    changeOutside(path: string, text: TestFile | undefined) {
      if (text === undefined) delete files[path];
      else files[path] = text;
      // Comes after the change, so that whoever reads again on hearing of it finds the new state.
      invalidateDocumentInputs(storageIdentity, createWorkspaceContentChange({ paths: [path] }));
    },
  };
}

const editor = () => page.getByRole('textbox').last();
/**
 * Looks into the committed slot alone, so a document still being prepared doesn't count. The
 * textContent has no line breaks: 'one\r\ntwo' reads "onetwo".
 */
const shown = () => document.querySelector('.is-committed .cm-content')?.textContent;
/**
 * The click may put the cursor anywhere, so Control+End moves it to the end of the text first.
 * Braces in the text are read as keys.
 */
const type = async (text: string) => {
  await editor().click();
  await userEvent.keyboard(`{Control>}{End}{/Control}${text}`);
};

// Closes what a test has left open, and a failure to do so doesn't count against the test.
afterEach(() => closeAllDocumentWorkingCopies('app-close').catch(() => {}));

test('what is typed is stored, and nothing else of the file changes', async () => {
  const { files, show } = open({ 'a.txt': 'one\r\ntwo', 'b.txt': '' });
  await expect.element(editor()).toHaveTextContent('onetwo');
  await type('!');
  await vi.waitFor(() => expect(files['a.txt']).toBe('one\r\ntwo!'));
  show('b.txt');
  // Typing before the first document has left the view could be checked against the wrong one.
  await vi.waitFor(() => expect(shown()).not.toContain('one'));
  await type('b');
  await vi.waitFor(() => expect(files['b.txt']).toBe('b'));
  show('a.txt');
  await expect.element(editor()).toHaveTextContent('onetwo!');
  await userEvent.click(editor());
  // The undo history has to outlast the time in which the other document was shown. The line break
  // must still be \r\n after it.
  await userEvent.keyboard('{Control>}z{/Control}');
  await vi.waitFor(() => expect(files['a.txt']).toBe('one\r\ntwo'));
});

test('a document stays in view until the next one has been read', async () => {
  const { show, reading } = open({ 'a.txt': 'first', 'b.txt': 'second', 'c.txt': 'third' });
  await expect.element(editor()).toHaveTextContent('first');
  // Keeps b.txt unread for as long as the test likes.
  const { promise, resolve } = Promise.withResolvers<void>();
  Object.assign(reading, { path: 'b.txt', answer: promise });
  show('b.txt');
  await vi.waitFor(() => expect(document.querySelector('.is-staging [role="status"]')).not.toBeNull());
  expect(shown()).toContain('first');
  // Asks for a third document while the second still waits, which drops the second.
  show('c.txt');
  await vi.waitFor(() => expect(shown()).toContain('third'));
  // The late answer belongs to a document that was dropped; asking for it again has to show it all
  // the same.
  resolve();
  show('b.txt');
  await vi.waitFor(() => expect(shown()).toContain('second'));
});

test.each([
  ['who was typing', false],
  ['who clicks into it', true],
])('what is typed before the next document has been read goes there, from %s', async (_, hasToClick) => {
  const { files, show, reading } = open({ 'a.txt': 'first', 'b.txt': 'second\n' });
  await type('!');
  const { promise, resolve } = Promise.withResolvers<void>();
  Object.assign(reading, { path: 'b.txt', answer: promise });
  // Takes the focus out of the editor, so that nothing but the click can lead the typing to the
  // next document.
  if (hasToClick) (document.activeElement as HTMLElement).blur();
  show('b.txt');
  // Forced, because the surface under the pointer is inert meanwhile and the click would otherwise
  // wait until it can be taken.
  if (hasToClick) await editor().click({ position: { x: 50, y: 50 }, force: true });
  await userEvent.keyboard('one{Enter}two');
  resolve();
  await vi.waitFor(() => expect(shown()).toContain('second'));
  await userEvent.keyboard(' three ');
  // The text typed ahead lands at the start and the cursor stays behind it: 'one\ntwo', then '
  // three ', then 'second\n'. The first document keeps just its own '!'.
  await vi.waitFor(() => expect(files).toEqual({ 'a.txt': 'first!', 'b.txt': 'one\ntwo three second\n' }));
});

// Each tick replaces the text node, which the boundary observes as a change. Its count of quiet
// frames must go on regardless, or it would never report.
test('a view that changes in every frame is shown too', async () => {
  const ready = vi.fn();
  function Clock(): ReactNode {
    const element = useRef<HTMLTimeElement>(null);
    useEffect(() => {
      let frame = 0;
      const tick = (time: number): void => {
        if (element.current) element.current.textContent = `${time}`;
        frame = requestAnimationFrame(tick);
      };
      // Draws once right away and starts the chain. Each tick stores its next frame, so the
      // cleanup cancels the one that is still due.
      tick(0);
      return () => cancelAnimationFrame(frame);
    }, []);
    return <time ref={element} />;
  }
  render(
    <DocumentSurfaceReadinessBoundary readinessKey="clock" onReady={ready}>
      <Clock />
    </DocumentSurfaceReadinessBoundary>,
  );
  await vi.waitFor(() => expect(ready).toHaveBeenCalledOnce());
});

test('the user saves by hand, and their text stays when the file goes', async () => {
  const { files, changeOutside } = open({ 'a.txt': 'one' }, 'manual');
  await type(' two');
  // In manual mode typing alone must not reach the file.
  expect(files['a.txt']).toBe('one');
  await userEvent.keyboard('{Control>}s{/Control}');
  await vi.waitFor(() => expect(files['a.txt']).toBe('one two'));

  await type(' three');
  changeOutside('a.txt', undefined);
  const notice = page.getByText('This file no longer exists. You can still copy its text from here.');
  await expect.element(notice).toBeInTheDocument();
  // While the file is gone the text can be read and copied but not changed, so this x must not
  // show up.
  await userEvent.keyboard('x');
  await expect.element(editor()).toHaveTextContent('one two three');
  // The file comes back as it was last saved, so the unsaved ' three' is kept and can be saved on
  // top of it.
  changeOutside('a.txt', 'one two');
  await expect.element(notice).not.toBeInTheDocument();
  await type('!');
  await userEvent.keyboard('{Control>}s{/Control}');
  await vi.waitFor(() => expect(files['a.txt']).toBe('one two three!'));

  await type(' four');
  changeOutside('a.txt', undefined);
  // Writes the whole text, including the unsaved ' four', to a path where there is no file any
  // more.
  await page.getByRole('button', { name: 'Save it again' }).click();
  await expect.element(notice).not.toBeInTheDocument();
  expect(files['a.txt']).toBe('one two three! four');
});

test('whoever tries again to save a text writes on in it', async () => {
  stayInText();
  const { files } = open({ 'a.txt': 'one' });
  await expect.element(editor()).toHaveTextContent('one');
  // Makes the next save fail. Leaving out the value keeps 'one' in the file, here and when it is
  // made writable again.
  Object.defineProperty(files, 'a.txt', { writable: false });
  await type(' two');
  const again = page.getByRole('button', { name: 'Try again' });
  await expect.element(again).toBeVisible();
  Object.defineProperty(files, 'a.txt', { writable: true });
  await again.click();
  await expect.element(again).not.toBeInTheDocument();
  // There is no click into the editor before this, so the focus must be in the text after the
  // button was pressed.
  await userEvent.keyboard(' three');
  await vi.waitFor(() => expect(files['a.txt']).toBe('one two three'));
});

test('text that another program has replaced can be brought back', async () => {
  const { files, changeOutside } = open({ 'a.txt': 'one' }, 'manual');
  await type('!');
  // The unsaved 'one!' is based on 'one', which is no longer what the file holds.
  changeOutside('a.txt', 'other');
  await expect.element(editor()).toHaveTextContent('other');
  await page.getByRole('button', { name: 'Bring back my text' }).click();
  // The user's text comes back on a line of its own below the other, which textContent runs
  // together; the stored file shows the break.
  await expect.element(editor()).toHaveTextContent('otherone!');
  await userEvent.click(editor());
  await userEvent.keyboard('{Control>}s{/Control}');
  await vi.waitFor(() => expect(files['a.txt']).toBe('other\none!'));
});

test('a formatter takes no space from whoever is typing', async () => {
  const { files, changeOutside } = open({ 'a.txt': 'one \nend\n' });
  // The keys lead from the end of the text back to the end of the first line, which becomes 'one
  // two ' with a space behind it.
  await type('{Control>}{Home}{/Control}{End}two ');
  await vi.waitFor(() => expect(files['a.txt']).toBe('one two \nend\n'));
  // As a formatter would, this drops the space at the line's end, and changes the last line so
  // that the test can see the new text arrive.
  changeOutside('a.txt', 'one two\nend!\n');
  await vi.waitFor(() => expect(shown()).toContain('end!'));
  // Without the space that was just typed, this would give 'one twothree'.
  await userEvent.keyboard('three');
  await vi.waitFor(() => expect(files['a.txt']).toBe('one two three\nend!\n'));
});

test('a renamed document is saved first, and goes on under its new name', async () => {
  const { files, port, show } = open({ 'a.txt': 'one' }, 'manual');
  await type('!');
  await port.renameNode!('a.txt', 'b.txt');
  // The '!' was never saved by hand, so the renaming itself must have stored it.
  expect(files).toEqual({ 'b.txt': 'one!' });
  show('b.txt');
  await expect.element(editor()).toHaveTextContent('one!');
  await userEvent.click(editor());
  // Undo reaches back to what was typed under the old name, and the save has to go to the new one.
  await userEvent.keyboard('{Control>}z{/Control}{Control>}s{/Control}');
  await vi.waitFor(() => expect(files).toEqual({ 'b.txt': 'one' }));
});

test('a document that was closed and yet stays on the screen is opened again', async () => {
  const { files } = open({ 'a.txt': 'one' });
  await type(' two');
  // The preview stays mounted while its document is closed beneath it, so the next typing needs a
  // document that is open again.
  await closeAllDocumentWorkingCopies('workspace-switch');
  await expect.element(editor()).toHaveTextContent('one two');
  await type('!');
  await vi.waitFor(() => expect(files['a.txt']).toBe('one two!'));
});

test('a document that shows at a second place is edited there, and then at the first again', async () => {
  const { files, port } = open({ 'a.txt': 'one' });
  const node = { id: 'a.txt', path: 'a.txt', name: 'a.txt', type: 'text' } as const;
  await type(' two');
  // Uses the same port and path as the first preview, so both show one document.
  const drawSecond = render(
    <div style={{ display: 'flex', height: 200 }}>
      <FilePreview {...SHOWN} node={node} dataPort={port} saveMode="auto" />
    </div>,
  );
  await expect.element(page.getByRole('textbox').first()).toHaveTextContent('one two');
  await userEvent.click(page.getByRole('textbox').first());
  await userEvent.keyboard('{Control>}{End}{/Control} three');
  await vi.waitFor(() => expect(files['a.txt']).toBe('one two three'));
  // Takes the second preview away; the first has to accept typing again without being drawn anew
  // by the test.
  drawSecond(null);
  await expect.element(editor()).toHaveTextContent('one two three');
  await type(' four');
  await vi.waitFor(() => expect(files['a.txt']).toBe('one two three four'));
});

test('a merge conflict is settled with one click, which undo takes back', async () => {
  // Windows line breaks around and within the markers, so that both the settling and the undo are
  // checked for keeping them.
  const conflict = 'a\r\n<<<<<<< ours\r\n1\r\n=======\r\n2\r\n>>>>>>> theirs\r\nb';
  const { files } = open({ 'a.txt': conflict });
  await page.getByRole('button', { name: 'Keep second version' }).click();
  await vi.waitFor(() => expect(files['a.txt']).toBe('a\r\n2\r\nb'));
  await userEvent.keyboard('{Control>}z{/Control}');
  await vi.waitFor(() => expect(files['a.txt']).toBe(conflict));
});

test('a file that is no text cannot be edited, and says so', async () => {
  open({ 'a.txt': null });
  await expect.element(page.getByText('This file doesn’t contain text.')).toBeInTheDocument();
  await expect.element(page.getByRole('textbox')).not.toBeInTheDocument();
});

test('a text that another program has saved in another encoding can only be read', async () => {
  const { files, changeOutside } = open({ 'a.txt': 'one' });
  await type(' two');
  await vi.waitFor(() => expect(files['a.txt']).toBe('one two'));
  // U+FFFD stands where a byte couldn't be decoded. Saving this text as UTF-8 would put the
  // replacement character in place of that byte.
  const latin1: TestFile = { text: 'caf\uFFFD', reason: 'encoding' };
  changeOutside('a.txt', latin1);
  await expect.element(page.getByText('caf\uFFFD')).toBeInTheDocument();
  await expect.element(page.getByText(/isn’t saved as UTF-8/)).toBeInTheDocument();
  await type('!');
  await closeAllDocumentWorkingCopies('app-close');
  // Compares by identity, so a write of any text at all would show, even after the closing.
  expect(files['a.txt']).toBe(latin1);
});

test('a viewer pack finds what the storage of its document can do, and hears when the document changes', async () => {
  const databases = { open: vi.fn() };
  const port: DataPort = {
    listChildren: async () => [],
    getFileUrl: () => 'blob:none',
    previewServices: { database: databases },
    editorAssets: { importImage: async () => ({ path: 'image.png' }) },
  };
  function Viewer(): ReactNode {
    const { database, assets, revision } = useViewerServices();
    // Puts two comparisons by identity and the revision into one text, so the test can read from
    // the page what the viewer was given.
    return <p>{`${database === databases} ${assets === port.editorAssets} ${revision}`}</p>;
  }
  const node = { id: 'a.cad', path: 'a.cad', name: 'a.cad', type: 'file' } as const;
  // Holds just what the test needs of a pack, hence the cast where the adapter is passed.
  const pack = { enabled: true, viewer: {}, formats: [{ extensions: ['cad'], mimeTypes: [] }] };
  const adapter = { snapshot: { contributions: [pack] }, renderSurface: () => <Viewer /> };
  render(<FilePreview {...SHOWN} node={node} dataPort={port} viewerExtensionAdapter={adapter as never} />);
  const said = page.getByText(/^true true/);
  await expect.element(said).toBeVisible();
  const before = said.element().textContent;
  // This port names no storage identity of its own, so the one that the editor uses for it is
  // asked for.
  invalidateDocumentInputs(
    getEditorStorageIdentity(port),
    createWorkspaceContentChange({ paths: ['a.cad'] }),
  );
  await vi.waitFor(() => expect(said.element().textContent).not.toBe(before));
});

test('a viewer pack is offered only for what has turned out to be no text', async () => {
  // While this is pending, the file might still turn out to be a text.
  const read = Promise.withResolvers<null>();
  const port: DataPort = {
    listChildren: async () => [],
    readFile: async (path) => ({
      path,
      name: path,
      type: 'file',
      content: await read.promise,
      version: null,
    }),
  };
  const node = { id: 'a.strange', path: 'a.strange', name: 'a.strange', type: 'file' } as const;
  const offer = vi.fn<() => ReactNode>(() => <p>Install a viewer</p>);
  // The snapshot knows no packs, so no route matches and the install offer is all that the adapter
  // can give.
  const adapter = { snapshot: EMPTY_VIEWER_PACK_SNAPSHOT, renderInstallFallback: offer };
  render(<FilePreview {...SHOWN} node={node} dataPort={port} viewerExtensionAdapter={adapter} />);
  await vi.waitFor(() => expect(document.querySelector('[aria-busy="true"]')).not.toBeNull());
  expect(offer).not.toHaveBeenCalled();
  // Null content says that the file is no text. The offer then goes before the notice that says
  // so, because packs are asked first.
  read.resolve(null);
  await expect.element(page.getByText('Install a viewer')).toBeVisible();
});

test('an embedded page counts as visible only after it has loaded, each time anew', async () => {
  const seen: string[] = [];
  function Page({ text }: { readonly text: string }): ReactNode {
    const { ready, onFrameLoad } = useVisibleFrameReadiness(text);
    // The void matters: push returns a number, and an effect may return nothing but a cleanup
    // function.
    useEffect(() => void seen.push(`${text} ${ready}`), [text, ready]);
    // The key makes a new frame for each text, so each has a load event of its own.
    return <iframe key={text} title={text} sandbox="" srcDoc={text} onLoad={onFrameLoad} />;
  }
  const redraw = render(<Page text="a" />);
  await vi.waitFor(() => expect(seen).toEqual(['a false', 'a true']));
  // Replaced at once by the next line, before its frame has reported a load.
  redraw(<Page text="b" />);
  redraw(<Page text="a" />);
  // No 'b true' may turn up, and the second "a" starts as not ready although the first one had
  // loaded.
  await vi.waitFor(() => expect(seen.slice(2)).toEqual(['b false', 'a false', 'a true']));
});
