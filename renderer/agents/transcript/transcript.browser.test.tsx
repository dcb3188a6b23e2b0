/*
 * Draws the real conversation view in a browser and checks what depends on layout: scroll
 * positions, which rows are drawn, which signs fit, what stays selected. Helpers make the parts,
 * put them into a box of fixed size and let frames pass. The tests then read the page, often by
 * polling, because rows and text may appear some frames after a redraw. The link test draws the
 * markdown alone, with a file opener of its own.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { EMPTY_AGENT_DISPLAY, type AgentPart } from '#shared/agents/contract/display.ts';
import { render } from '#ui/fixtures/render.tsx';
import '#ui/kit/styles/index.css';
import { AgentMarkdown } from './agent-markdown.tsx';
import { ConversationContext, NO_CONVERSATION } from './conversation-context.ts';
import { Transcript } from './transcript.tsx';

const place = { turnId: 't', itemId: null };

/**
 * The id comes from the index, so an answer given again under the same index is the same one,
 * grown longer.
 */
function answer(index: number, text: string, streaming = false): AgentPart {
  return { id: `a${index}`, kind: 'assistant', text, streaming, ...place };
}

/**
 * The fixed height of 400 forces the log to scroll inside its box. A redraw takes the whole list
 * anew, not just what is added.
 */
function start(parts: readonly AgentPart[]) {
  const draw = (next: readonly AgentPart[]) => (
    <div style={{ display: 'flex', width: 420, height: 400 }}>
      <Transcript display={{ ...EMPTY_AGENT_DISPLAY, parts: next }} agentName="Aster" />
    </div>
  );
  const redraw = render(draw(parts));
  const log = page.getByRole('log').element() as HTMLElement;
  return { log, redraw: (next: readonly AgentPart[]) => redraw(draw(next)) };
}

/**
 * Scroll events and resize observers report in step with frames, so the view has not reacted until
 * some have passed.
 */
const frames = async (count: number) => {
  for (let index = 0; index < count; index += 1) {
    await new Promise((resolve) => void requestAnimationFrame(resolve));
  }
};
const paragraphs = (count: number) =>
  Array.from({ length: count }, (_, index) => `Line ${index}.`).join('\n\n');

test('a long conversation opens at its end, and nobody who reads above is moved', async () => {
  // Lengths run from 1 to 7 paragraphs in turn, 7,594 in total, so fewer than 400 in the page
  // means that rows out of sight stay undrawn.
  const parts = Array.from({ length: 1_900 }, (_, index) => answer(index, paragraphs(1 + (index % 7))));
  const { log, redraw } = start(parts);
  await expect.poll(() => log.scrollTop + log.clientHeight).toBeGreaterThan(log.scrollHeight - 5);
  expect(log.querySelectorAll('p').length).toBeLessThan(400);

  // This event scrolls nothing by itself; it makes the view stop following. A bare change of
  // scrollTop would not count as done by hand, and the next growth would pull the log back to its
  // end.
  log.dispatchEvent(new WheelEvent('wheel', { deltaY: -30, bubbles: true }));
  log.scrollTop -= 3_000;
  await frames(6);
  const isSeen = ({ top, bottom }: DOMRect) => top > 100 && bottom < 400;
  // Rows are drawn only once they come near, so this waits for a paragraph that lies wholly
  // between 100 and 400 px.
  const read = await vi.waitUntil(() =>
    [...log.querySelectorAll('p')].find((line) => isSeen(line.getBoundingClientRect())),
  );
  const { top } = read.getBoundingClientRect();
  for (let step = 0; step < 10; step += 1) {
    redraw([...parts, answer(9_999, paragraphs(step * 5), true)]);
    await frames(2);
  }
  expect(Math.abs(read.getBoundingClientRect().top - top)).toBeLessThan(1);
  // While hidden the log has no size and loses its scroll position, which the view must restore
  // when it is shown again.
  for (const shown of ['none', 'flex']) {
    log.parentElement!.parentElement!.style.display = shown; // as a tab that gives way to another
    await frames(3);
  }
  expect(Math.abs(read.getBoundingClientRect().top - top)).toBeLessThan(1);

  await page.getByRole('button', { name: '1 new entry' }).click();
  await expect.element(page.getByText('Line 44.', { exact: true }).last()).toBeInViewport();
});

test('what an agent has done opens below its signs, one at a time', async () => {
  const done = { status: 'completed', label: '', output: '', ...place } as const;
  // Over 60,000 characters: lines may be left out, but the last one, with the result, has to
  // remain.
  const output = `${'line\n'.repeat(12_000)}3 tests passed`;
  const change = { path: 'plan.md', additions: 1, blocks: [{ added: 'New' }], text: '' };
  start([
    { ...done, id: 'x1', kind: 'command', command: 'npm test', output },
    { ...done, id: 'x2', kind: 'file-change', changes: [change] },
  ]);
  await page.getByRole('button', { name: 'Command: npm test' }).click();
  await expect.element(page.getByText(/3 tests passed/)).toBeInViewport();
  await expect.element(page.getByText(/lines left out/)).toBeInTheDocument();
  await page.getByRole('button', { name: 'Edit: plan.md' }).click();
  await expect.element(page.getByText('+ New')).toBeVisible();
  // Opening the second sign closes the first, whose output leaves the page instead of just being
  // hidden.
  expect(document.body.textContent).not.toContain('3 tests passed');
  // The click left the focus on the sign, so the key closes what the click opened.
  await userEvent.keyboard('{Enter}');
  expect(document.body.textContent).not.toContain('+ New');
});

test('a refused command does not look like one that has run', () => {
  // Both share command and output, so the status alone has to make the difference.
  const run = { kind: 'command', label: '', command: 'rm -rf build', output: '', ...place } as const;
  start([
    { ...run, id: 'x1', status: 'completed' },
    { ...run, id: 'x2', status: 'cancelled' },
  ]);
  const [done, refused] = page.getByRole('button', { name: /rm -rf/ }).elements() as HTMLElement[];
  expect(refused!.title).not.toBe(done!.title);
  expect(getComputedStyle(refused!).backgroundImage).not.toBe(getComputedStyle(done!).backgroundImage);
});

test('signs that do not fit wait behind a number, which says when one of them has failed', async () => {
  const read = { kind: 'tool', tool: 'read', label: '', output: '', ...place } as const;
  start(
    Array.from({ length: 60 }, (_, index) => ({
      ...read,
      id: `x${index}`,
      path: `file ${index}.md`,
      status: index === 50 ? 'failed' : 'completed',
    })),
  );
  // Number 50 is among the signs that do not fit, so the button has to show its failure for it.
  const more = page.getByRole('button', { name: /more steps/ });
  await expect.element(more).toHaveAttribute('data-status', 'failed');
  const lineOf = (element: Element) => element.getBoundingClientRect().top;
  const signs = page.getByRole('button', { name: /^Read/ });
  // Equal tops mean that the button and the signs in sight share one line.
  expect(new Set([more.element(), ...signs.elements()].map(lineOf)).size).toBe(1);
  await more.click();
  await expect.element(page.getByRole('button', { name: 'Read: file 50.md Failed' })).toBeVisible();
});

test('a link in an answer opens the file of the project that it names, and nothing outside', async () => {
  const opened: string[] = [];
  // Null stands for a path that cannot be opened, so /etc/passwd gets no link and 3 of the 4
  // remain.
  const fileOpener = (path: string) => (path.startsWith('/') ? null : () => void opened.push(path));
  render(
    <ConversationContext value={{ ...NO_CONVERSATION, fileOpener }}>
      <AgentMarkdown
        text="See [it](my%20notes/total.ts:12), [main](main.py:4), [plan](C:\garden\plan.md:3) and [that](/etc/passwd)."
        streaming={false}
      />
    </ConversationContext>,
  );
  for (const name of ['it', 'main', 'plan']) await page.getByRole('link', { name }).click();
  // The %20 is decoded and the line number cut off, while the colon of the drive stays. A name
  // such as main.py:4 must not pass for an address with a scheme.
  expect(opened).toEqual(['my notes/total.ts', 'main.py', String.raw`C:\garden\plan.md`]);
  expect(page.getByRole('link').elements()).toHaveLength(3);
});

test('nothing that an agent writes loads a page, a picture or the end of the window', async () => {
  // Deep nesting, 20,000 tangled emphasis marks and one endless word each strain the drawing
  // differently. The unclosed code fence has to come last, as it would swallow whatever follows.
  const hostile = [
    '![secret](https://example.org/x.png) [go](javascript:alert(1)) <img src=x onerror=alert(1)>',
    `${'- '.repeat(3_000)}deep`,
    '*a_'.repeat(10_000),
    'x'.repeat(100_000),
    '```js\nconst token = 1;',
  ];
  start([answer(1, hostile.join('\n\n'))]);
  await expect.element(page.getByText('const token = 1;')).toBeVisible();
  const log = page.getByRole('log').element();
  expect(log.querySelectorAll('img, a[href^="javascript"]')).toHaveLength(0);
  // The picture is not loaded, but its description stays as text.
  expect(log.textContent).toContain('secret');
});

test('a formula stands as it was written', () => {
  // Markdown would take the underscores, stars and backslashes for its own marks. The sentence
  // after the formulas shows that emphasis still works around them.
  const formulas = ['$$\na_{1} * b_{2} \\\\\n\\{x\\,y\\}\n$$', '\\[ x * y * z \\]'];
  const { log } = start([answer(0, [...formulas, 'It *is*.'].join('\n\n'))]);
  expect(Array.from(log.querySelectorAll('p'), (line) => line.textContent)).toEqual([...formulas, 'It is.']);
});

test('links and notes may be explained in the last lines of an answer', async () => {
  start([
    answer(1, 'See the [plan][1], as agreed.[^a]\n\n[^a]: On Monday.\n\n[1]: https://example.org/plan'),
  ]);
  await expect
    .element(page.getByRole('link', { name: 'plan' }))
    .toHaveAttribute('href', 'https://example.org/plan');
  await expect.element(page.getByText('On Monday.')).toBeVisible();
});

test('what is selected in an answer stays selected while it grows', async () => {
  const { redraw } = start([answer(1, 'First the beans', true)]);
  const text = page.getByText('First the beans');
  await expect.element(text).toBeVisible();
  // The first word and its space take 6 characters and the beans 9 more, hence 6 to 15. The
  // selection hangs on this text node and would be lost if growth replaced it.
  getSelection()!.setBaseAndExtent(text.element().firstChild!, 6, text.element().firstChild!, 15);
  redraw([answer(1, 'First the beans and then the peas', true)]);
  await expect.element(page.getByText(/peas/)).toBeVisible();
  expect(getSelection()!.toString()).toBe('the beans');
});
