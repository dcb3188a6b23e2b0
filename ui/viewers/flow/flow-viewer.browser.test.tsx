/*
 * Tests the flow viewer in a real browser, from keys, clicks and drags down to the text that is
 * saved. Each test opens a flow through open(), which mounts the viewer on a document session
 * whose file is a plain string in memory. Steps and buttons are found by their English accessible
 * names, and results are mostly read back from that string. Saving and drawing take their time, so
 * such expectations are retried until they hold.
 */
import { expect, test, vi } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import { DocumentSessionBoundary } from '../../documents/editing/document-session-boundary.tsx';
import { createTextStorage, openText } from '../../fixtures/open-text.ts';
import { render } from '../../fixtures/render.tsx';
import { stayInText } from '../../kit/controls/stay-in-text.ts';
import '../../kit/styles/index.css';
import type { PresetViewerRenderContext } from '../viewer-contract.ts';
import ZodirAdozViewer from './flow-viewer.tsx';

interface Written {
  readonly steps: readonly { readonly id: string; readonly prompt: string }[];
}

/** An open flow, and what is in its file. */
async function open(content: string) {
  // Holds what the file contains now: first the opening text, then whatever was last saved by the
  // viewer or changed from elsewhere. The text also serves as its own version, so equal texts have
  // equal versions.
  let stored = content;
  const storage = createTextStorage(content, async (save) => {
    stored = save.content;
    return { ok: true, version: stored };
  });
  const { document: opened, session } = await openText(storage, 'beds.zodiradoz');
  // Gives just the fields this test needs; the cast covers the rest of the context.
  const context = {
    document: { path: 'beds.zodiradoz', name: 'beds.zodiradoz', type: 'workflow' },
    content,
    canEdit: true,
  } as PresetViewerRenderContext;
  render(
    <div style={{ display: 'flex', width: 700, height: 400 }}>
      <DocumentSessionBoundary document={opened} saveMode="auto">
        <ZodirAdozViewer {...context} />
      </DocumentSessionBoundary>
    </div>,
  );
  const read = (): Written => JSON.parse(stored) as Written;
  return {
    file: () => stored,
    prompts: () => read().steps.map(({ prompt }) => prompt),
    /** Somebody else saves the file. */
    changeElsewhere(change: (flow: Written) => unknown) {
      // The assignment runs before the second argument is read, so the session gets the new text
      // both as content and as version.
      session.reconcileExternalBaseline((stored = JSON.stringify(change(read()))), stored);
    },
    loseFile: () => session.markStorageUnavailable({ message: 'It is gone.' }),
  };
}

/**
 * Ids count from s0 while labels count from 1, so 's0' is step 1. Agent and switch are left out,
 * and the tests rely on such steps being switched on.
 */
const flowOf = (...prompts: readonly string[]): string =>
  JSON.stringify({ steps: prompts.map((prompt, index) => ({ id: `s${index}`, prompt })) });
/**
 * Large numbers are grouped in the label, as in 'Prompt of step 10,000'. The exact match keeps
 * step 1 from also finding step 10.
 */
const promptOf = (number: number) =>
  page.getByRole('textbox', { name: `Prompt of step ${number.toLocaleString('en')}`, exact: true });
const button = (name: string) => page.getByRole('button', { name, exact: true });

test('a deleted step comes back, however much has been typed since', async () => {
  const { prompts } = await open(flowOf('Dig.', 'Sow.', 'Water.'));
  await userEvent.click(button('Delete step 2'));
  await vi.waitFor(() => expect(prompts()).toEqual(['Dig.', 'Water.']));
  await userEvent.click(promptOf(2));
  await userEvent.keyboard('{End}');
  const typed = ' often'.repeat(50);
  // ' often' fifty times makes 300 letters, each inserted as an edit of its own.
  for (const letter of typed) document.execCommand('insertText', false, letter); // without a pause, on any machine
  await vi.waitFor(() => expect(prompts()[1]).toBe(`Water.${typed}`));
  // Fifty undos must be enough for 300 letters and the deletion, so the letters have to be taken
  // back in groups. The deletion is the oldest edit, so an undo too many has nothing further to
  // take back.
  for (let step = 0; step < 50 && prompts().length < 3; step += 1) {
    await userEvent.keyboard('{Control>}z{/Control}');
    // Lets the viewer draw one undo before the next key arrives.
    await new Promise(requestAnimationFrame);
  }
  await vi.waitFor(() => expect(prompts()).toEqual(['Dig.', 'Sow.', 'Water.']));
});

test('whoever takes back a deletion in a prompt writes on behind it', async () => {
  const { prompts } = await open(flowOf('Dig the beds'));
  await userEvent.click(promptOf(1));
  // Control with Backspace deletes 'beds' and z brings it back. The caret must then stand behind
  // the word, or ' deeply' would land elsewhere.
  await userEvent.keyboard('{End}{Control>}{Backspace}z{/Control} deeply');
  await vi.waitFor(() => expect(prompts()).toEqual(['Dig the beds deeply']));
});

test('whoever deletes a step, or switches one off, while writing in another writes on there', async () => {
  stayInText();
  const { prompts } = await open(flowOf('Dig.', 'Sow.', 'Water.'));
  await userEvent.click(promptOf(1));
  await userEvent.keyboard('{End}');
  // No click back into the prompt follows: ' And' reaches step 1 only if pressing the button left
  // the focus there.
  await userEvent.click(button('Delete step 3'));
  await userEvent.keyboard(' And');
  await userEvent.click(page.getByRole('checkbox', { name: 'Switch off step 2' }));
  await userEvent.keyboard(' rake.');
  await vi.waitFor(() => expect(prompts()).toEqual(['Dig. And rake.', 'Sow.']));
  await userEvent.click(button('Delete step 1'));
  // The row that had the focus is gone now. Space and Enter would press a button if the focus had
  // moved to one, and the undo must still reach the flow.
  await userEvent.keyboard(' {Enter}{Control>}z{/Control}');
  await vi.waitFor(() => expect(prompts()).toEqual(['Dig. And rake.', 'Sow.']));
});

test('a step is dragged while somebody writes in another', async () => {
  stayInText();
  await open(flowOf('Dig.', 'Sow.'));
  await userEvent.click(promptOf(1));
  const press = new MouseEvent('mousedown', { bubbles: true, cancelable: true });
  // dispatchEvent returns false once a listener prevents the default, and a prevented mousedown
  // would keep the browser from starting a drag.
  expect(button('Move step 2').element().dispatchEvent(press)).toBe(true);
});

test('a new step that undo takes back comes back by the keyboard', async () => {
  const { prompts } = await open(flowOf('Dig.'));
  await userEvent.click(button('Add step'));
  // Typed without a click, since adding a step puts the focus into its prompt.
  await userEvent.keyboard('S');
  await vi.waitFor(() => expect(prompts()).toEqual(['Dig.', 'S']));
  // The first undo takes back the letter, the second the step. With it goes the focused row, yet
  // the redo keys below must still arrive.
  await userEvent.keyboard('{Control>}zz{/Control}');
  await vi.waitFor(() => expect(prompts()).toEqual(['Dig.']));
  await userEvent.keyboard('{Control>}yy{/Control}');
  await vi.waitFor(() => expect(prompts()).toEqual(['Dig.', 'S']));
});

test('whoever writes a prompt stays at their letter while others change the flow, also with an input method', async () => {
  const { prompts, changeElsewhere } = await open(flowOf('Dig the beds.', 'Sow.'));
  await userEvent.click(promptOf(1));
  await userEvent.keyboard('{Home}{ArrowRight>3/} up');
  await vi.waitFor(() => expect(prompts()[0]).toBe('Dig up the beds.'));

  const devTools = cdp() as unknown as { send(method: string, details: object): Promise<void> };
  // Starts a composition: the text is in the field but not final, and the caret stands behind its
  // two characters.
  await devTools.send('Input.imeSetComposition', { text: ' に', selectionStart: 2, selectionEnd: 2 });
  await vi.waitFor(() => expect(prompts()[0]).toBe('Dig up に the beds.'));
  // A step comes in front, making this one step 2, and 'Today: ' pushes its text back by seven
  // characters. Both happen in the middle of the composition.
  changeElsewhere(({ steps }) => ({
    steps: [{ id: 'new', prompt: 'Rake.' }, { ...steps[0], prompt: `Today: ${steps[0]!.prompt}` }, steps[1]],
  }));
  await expect.element(promptOf(1)).toHaveValue('Rake.');
  await devTools.send('Input.imeSetComposition', { text: ' にわ', selectionStart: 3, selectionEnd: 3 });
  // Ends the composition by putting the final text in its place. The '!' after it shows that the
  // caret is still right behind.
  await devTools.send('Input.insertText', { text: ' 庭' });
  await userEvent.keyboard('!');
  await expect.element(promptOf(2)).toHaveValue('Today: Dig up 庭! the beds.');
  await vi.waitFor(() => expect(prompts()).toEqual(['Rake.', 'Today: Dig up 庭! the beds.', 'Sow.']));
});

test('a step moves by keys, and keeps the focus', async () => {
  const { prompts } = await open(flowOf('Dig.', 'Sow.', 'Water.'));
  const grip = button('Move step 1').element() as HTMLElement;
  grip.focus();
  // Two presses bring the step from index 0 to the end at 2; the third asks for 3 and changes
  // nothing.
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{ArrowDown}');
  await vi.waitFor(() => expect(prompts()).toEqual(['Sow.', 'Water.', 'Dig.']));
  // The same element, not just a grip that looks alike: the row has moved without being made anew.
  expect(document.activeElement).toBe(grip);
  await userEvent.keyboard('{ArrowUp}');
  await vi.waitFor(() => expect(prompts()).toEqual(['Sow.', 'Dig.', 'Water.']));
});

test('a step moves where it is dropped, and a dragged text is left to the prompt below it', async () => {
  const { prompts } = await open(flowOf('Dig.', 'Sow.', 'Water.'));
  /** False for what the browser may do on its own. */
  const drag = (type: string, target: { element(): Element }, dataTransfer: DataTransfer): boolean => {
    // The pointer is put at the top left corner of the target, which makes the drop land before
    // that step.
    const { left, top } = target.element().getBoundingClientRect();
    const place = { clientX: left, clientY: top };
    return !target
      .element()
      .dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true, ...place }));
  };
  const step = new DataTransfer();
  drag('dragstart', button('Move step 1'), step);
  // A prevented dragover is how a page tells the browser that it accepts a drop here.
  await vi.waitFor(() => expect(drag('dragover', promptOf(3), step)).toBe(true));
  expect(drag('drop', promptOf(3), step)).toBe(true);
  // Dig leaves index 0 and goes in before Water, which puts it at index 1.
  await vi.waitFor(() => expect(prompts()).toEqual(['Sow.', 'Dig.', 'Water.']));

  const text = new DataTransfer();
  text.setData('text/plain', 'deep');
  expect(drag('dragover', promptOf(3), text)).toBe(false);
  expect(drag('drop', promptOf(3), text)).toBe(false);
});

test('a flow that cannot be read stays as it is until it is reset, and undo brings it back', async () => {
  // A comma is missing between the two members, so this is no valid JSON.
  const broken = '{"steps":[{"id":"a" "prompt":"Dig."}]}';
  const { file, prompts } = await open(broken);
  await userEvent.click(promptOf(1));
  // The prompt shown beside the error is read-only, so these letters must not reach the file.
  await userEvent.keyboard('Dig!');
  await expect.element(page.getByRole('alert')).toBeInTheDocument();
  expect(file()).toBe(broken);

  await userEvent.click(button('Reset'));
  // The template that replaces the broken text has two steps.
  await vi.waitFor(() => expect(prompts()).toHaveLength(2));
  await userEvent.keyboard('{Control>}z{/Control}');
  await vi.waitFor(() => expect(file()).toBe(broken));
});

test('what keeps a flow from being saved is told in sight, below its steps', async () => {
  const { loseFile } = await open(flowOf('Dig.', 'Sow.', 'Water.', 'Weed.', 'Pick.', 'Rest.'));
  loseFile();
  // A click needs the message to be visible and uncovered, which merely finding it would not
  // prove.
  await userEvent.click(page.getByText('This file no longer exists. You can still copy its text from here.'));
});

test('the check tells how many steps can be run, until something changes', async () => {
  await open(flowOf('Dig.', '', 'Water.'));
  const status = page.getByRole('status').filter({ hasText: /step/i });
  await userEvent.click(button('Check'));
  // Step 2 is switched on but has no prompt, so two of three count.
  await expect.element(status).toHaveTextContent('2 steps are ready');
  await userEvent.click(page.getByRole('checkbox', { name: 'Switch off step 1' }));
  await expect.element(status).not.toBeInTheDocument();
  await userEvent.click(page.getByRole('checkbox', { name: 'Switch off step 3' }));
  // With steps 1 and 3 off, only the empty step is left on, and the count is 0.
  await userEvent.click(button('Check'));
  await expect.element(status).toHaveTextContent('No step is switched on and has a prompt.');
});

test('of ten thousand steps the last can be reached, and a letter appears at once', async () => {
  const { prompts } = await open(flowOf(...Array.from({ length: 10_000 }, (_, index) => `Bed ${index}.`)));
  const flow = document.querySelector('.flow')!;
  flow.scrollTop = flow.scrollHeight;
  // The prompts were numbered from 0, so step 10,000 reads 'Bed 9999.'.
  await expect.element(promptOf(10_000)).toHaveValue('Bed 9999.');
  expect(document.querySelectorAll('.flow-step').length).toBeLessThan(500);
  // The new step opens a group of its own, as 10,000 steps fill 200 groups of 50. It must be drawn
  // at once for the next letters to land in it.
  await userEvent.click(button('Add step'));
  await userEvent.keyboard('Rest.');
  await vi.waitFor(() => expect(prompts().at(-1)).toBe('Rest.'));
});
