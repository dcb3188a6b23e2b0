/*
 * Runs the editor in a browser, once with tabs already in the document and once with tabs typed
 * key by key. The helpers find panels and tabs by their ARIA roles and states, so the tests also
 * depend on the widget setting these correctly.
 */
import { EditorView } from '@codemirror/view';
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from '../../../../fixtures/render.tsx';
import {
  EMPTY_MARKDOWN_WORKSPACE_ENVIRONMENT,
  type MarkdownWorkspaceEnvironment,
} from '../../../markdown-workspace.ts';
import { MarkdownEditor } from '../../editor/markdown-editor.tsx';

/**
 * The text of One is set in by four spaces. Left in, they would make it a block of code, and the
 * strong text and the link would not be found.
 */
const TEXT = `Above

<Tabs>
  <Tab label="One">

    - **first** [plan](plan.md) ![rose](rose.png)

  </Tab>
  <Tab label="Two">
    second
  </Tab>
</Tabs>
`;

const draw = (content: string, environment?: MarkdownWorkspaceEnvironment) => (
  <MarkdownEditor
    content={content}
    documentPath="note.mdx"
    readOnly={false}
    livePreview
    environment={environment}
  />
);
const editor = () => EditorView.findFromDOM(document.querySelector('.cm-editor')!)!;
/**
 * Looked up at each call, as a redraw puts new panels in the frame.
 */
const panel = () => document.querySelector<HTMLElement>('[role="tabpanel"]:not([hidden])')!;
const selected = () => document.querySelector('[role="tab"][aria-selected="true"]')!;

test('one text at a time is drawn like a document, and its links follow the project', async () => {
  const opened: string[] = [];
  const redraw = render(draw(TEXT));
  expect(panel().querySelector('.cm-md-syntax-strong')?.textContent).toBe('first');
  await expect.element(page.getByText('rose')).toBeVisible(); // there is no such picture
  const plan = { path: 'plan.md', exists: true, ambiguous: false, candidatePaths: [], heading: null };
  redraw(
    draw(TEXT, {
      ...EMPTY_MARKDOWN_WORKSPACE_ENVIRONMENT,
      linkGraph: { revision: 1, resolveMarkdownLink: () => plan, resolveWikiLink: () => plan } as never,
      linkCommands: { openWikiLink: ({ path }: { path: string }) => void opened.push(path) } as never,
    }),
  );
  await userEvent.click(panel().querySelector('.cm-md-syntax-link')!);
  expect(opened).toEqual(['plan.md']);

  await userEvent.click(document.querySelector('[role="tab"]:last-child')!);
  expect(panel().textContent).toContain('second');
  editor().dispatch({ changes: { from: 0, insert: 'More\n' } });
  expect(selected().textContent).toBe('Two');
  (selected() as HTMLElement).focus();
  // From the last tab the key goes round to the first, and the focus goes with it.
  await userEvent.keyboard('{ArrowRight}');
  expect([document.activeElement, selected().textContent]).toEqual([selected(), 'One']);
  await userEvent.click(document.querySelector('.cm-md-tabs-source')!);
  await userEvent.keyboard('!');
  // The source opens with the caret one character into the block, between the bracket and the
  // name.
  expect(editor().state.doc.toString()).toContain('<!Tabs>');
});

test('typed by hand they hold what is typed', async () => {
  render(draw(''));
  editor().focus();
  // The last line stands outside the component, so the caret has left it when the panel is looked
  // for.
  const text = 'Hi\n\n<Tabs>\n<Tab label="A">\na\n</Tab>\n</Tabs>\nBelow';
  await userEvent.keyboard(text.replaceAll('\n', '{Enter}'));
  expect(editor().state.doc.toString()).toBe(text);
  expect(panel().textContent).toContain('a');
});
