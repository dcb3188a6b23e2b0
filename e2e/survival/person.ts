import { setTimeout as delay } from 'node:timers/promises';
import type { Locator, Page } from 'playwright';
import { vi } from 'vitest';
import type { Dice } from '#ui/fixtures/dice.ts';
import { findBeginning, type Word, type Words } from './words.ts';

const SOON_MS = 3_000;
/** Until a change is saved, or the window shows why it is not. */
const SETTLE_MS = 500;
const SAVE_MS = 1_000;
/** Nobody who has just taken their words out of a text gives them up. */
const PATIENCE_MS = 20_000;
const PANE = '.desktop-editor-pane';
const ACTIVE_PANE = `${PANE}[data-active]`;
/** Of texts, tables and flows. */
const EDITOR = ':is(.cm-content, .csv-table-editor, .flow)';
const LINE = '.cm-line, .cm-md-table-cell-content, textarea';
const BLOCK_TEXT = '.cm-md-table-cell-content:focus, textarea:focus';
/** Where a new line would be part of a cell or a prompt. */
const RECORD = ':is(.csv-table-editor, .flow) textarea:focus';
const COMPOSER = '.agent-composer';

/** Somebody who works in the window as people do, with mouse and keyboard. */
export function createPerson(
  page: Page,
  { below, chance, pick }: Dice,
  words: Words,
  readProject: () => string,
) {
  const row = (entry: string) => page.locator(`[data-explorer-path$="/${encodeURI(entry)}"]`);

  /** Opens it from the tree. */
  async function choose(file: string, timeout = SOON_MS): Promise<string> {
    const folders = file.split('/').slice(0, -1);
    for (const [depth] of folders.entries()) {
      const folder = row(folders.slice(0, depth + 1).join('/'));
      if ((await folder.getAttribute('aria-expanded', { timeout })) === 'false') await folder.click();
    }
    await row(file).click({ timeout });
    return file;
  }

  /** Each of them says when it is saved. */
  async function openSideBySide([first, second]: readonly string[]): Promise<void> {
    await page.evaluate(() => {
      localStorage.setItem('marrovek.desktop.experimentalSettings', '{"enableEditorSaveStatus":true}');
      dispatchEvent(new StorageEvent('storage')); // as when another window has changed it
    });
    // It unfolds the folder of the second. Everything that follows needs both.
    for (const file of [first!, second!, first!]) await choose(file, 0);
    await openBeside(second!, 0);
  }

  async function openBeside(file: string, timeout = SOON_MS): Promise<string> {
    const pane = page.locator(PANE);
    if ((await pane.count()) > 1) return 'there is no room';
    const { width, height } = (await pane.boundingBox())!;
    await row(file).dragTo(pane, { targetPosition: { x: width - 20, y: height / 2 }, timeout });
    return file;
  }

  async function closePane(): Promise<string> {
    const handles = page.locator('.desktop-editor-pane-handle');
    const handle = handles.nth(below(Math.max(1, await handles.count())));
    const name = await handle.textContent({ timeout: SOON_MS });
    await handle.click({ timeout: SOON_MS });
    await page.getByRole('menuitem', { name: 'Close pane' }).click({ timeout: SOON_MS });
    return name || 'the last one';
  }

  /** Puts the cursor at the end of a line, of a cell or of code, but the last: that one may have no end in the file. */
  async function placeCursor(pane = PANE): Promise<void> {
    const editors = page.locator(`${pane} ${EDITOR}:is(:read-write, :has(textarea:read-write))`);
    const lines = editors.nth(below(await editors.count())).locator(LINE);
    const count = await lines.count();
    await lines.nth(below(Math.max(1, count - 1))).click({ timeout: SETTLE_MS });
    const end = (await page.locator(BLOCK_TEXT).count()) > 0 ? 'Control+End' : 'End'; // which stays in a row there
    for (let presses = 0; presses < 2; presses += 1) await page.keyboard.press(end); // first of the row, then of the line
    // A window that is asked to close takes no keys, but still the letters, which come on another way.
    if (!(await page.evaluate(isAtEndOfLine))) throw new Error('The cursor stays where it is.');
  }

  /** Markdown, by hand: bold, or a block of code from its first to its last sign. */
  async function format(writeWord: () => Promise<unknown>): Promise<void> {
    const isMarkdown = (await page.locator('[data-live-preview=true] .cm-content:focus').count()) > 0;
    const [opening, closing] = isMarkdown ? pick([[], [], ['**', '**'], ['```', '```']]) : [];
    const isCode = opening === '```';
    if (isCode) await page.keyboard.press('Enter');
    if (opening) await page.keyboard.type(opening);
    if (isCode) await page.keyboard.press('Enter');
    await writeWord();
    if (isCode) await page.keyboard.press('Enter');
    if (closing) await page.keyboard.type(closing);
  }

  /** All that is in sight there. */
  const read = async (place = PANE): Promise<string> => {
    const texts = await page.locator(`${place} ${EDITOR}`).evaluateAll((editors) =>
      editors.flatMap((editor) => [
        ...(editor.matches('.cm-content') ? [editor.textContent] : []), // that of a field is its first one
        ...[...editor.querySelectorAll('textarea')].map(({ value }) => value),
      ]),
    );
    return texts.join('\n');
  };

  const countWords = async (place: string): Promise<number> => (await read(place)).split('«').length;

  /** False when the editor takes no more. */
  async function put(word: Word, place = PANE): Promise<boolean> {
    const others = await countWords(place);
    let typed = '';
    for (const letter of word.text) {
      await page.keyboard.type(letter);
      typed += letter;
      // All words begin alike: the editor may show the others alone, and take letters again a moment later.
      if (typed.length === 1 && (await countWords(place)) === others) return false;
      const shown = findBeginning(word.text, await read(place));
      if (shown.length > word.shown.length) word.shown = shown;
      if (shown.length < typed.length) return false;
    }
    return true;
  }

  /** Where the cursor is. */
  async function writeOn(): Promise<string> {
    if (chance(0.2) && (await page.locator(RECORD).count()) === 0) await page.keyboard.press('Enter');
    const word = words.create();
    await format(() => put(word));
    return word.shown;
  }

  async function write(): Promise<string> {
    await placeCursor();
    return writeOn();
  }

  /** Writes, and waits for the document to say that all of it is saved. */
  async function writeAndWait(): Promise<string> {
    const written = await write();
    const text = await read(ACTIVE_PANE);
    await page.locator(`${ACTIVE_PANE} .editor-save-chip.success`).waitFor({ timeout: SAVE_MS });
    for (const word of words.within(text)) word.saved = true;
    return written;
  }

  /** The name of the document that they are in. */
  const readName = (): Promise<string | null> =>
    page.locator(ACTIVE_PANE).getAttribute('data-editor-label', { timeout: SOON_MS });

  const readDocument = (): Promise<string> => read(ACTIVE_PANE);

  async function undo(steps: number): Promise<void> {
    for (let step = 0; step < steps; step += 1) await page.keyboard.press('Control+z');
  }

  async function redo(steps: number): Promise<void> {
    // A program may have taken the place away in which they were.
    if ((await page.locator(`${ACTIVE_PANE} :focus`).count()) === 0) await placeCursor(ACTIVE_PANE);
    for (let step = 0; step < steps; step += 1) await page.keyboard.press('Control+Shift+Z');
  }

  /** A new one, unless there is one. The cursor is behind what has not been sent yet. */
  async function openConversation(): Promise<void> {
    const composer = page.locator(COMPOSER);
    const launcher = page.getByRole('region', { name: 'Talk to an agent' });
    const isOpen = composer.or(launcher).first();
    await isOpen.waitFor({ timeout: SETTLE_MS }).catch(async () => {
      await page.getByRole('button', { name: 'Agents and terminals' }).click({ timeout: SOON_MS });
      await isOpen.waitFor({ timeout: SOON_MS });
    });
    if (await launcher.isVisible()) {
      await launcher.getByRole('button', { name: 'OpenCode' }).click({ timeout: SOON_MS });
    }
    await composer.locator('.cm-content').click({ timeout: SOON_MS });
    await page.keyboard.press('Control+End');
  }

  const readDraft = (): Promise<string> => read(COMPOSER);

  async function writeDraft(word: Word): Promise<string> {
    await put(word, COMPOSER);
    return word.shown;
  }

  async function closeConversation(): Promise<void> {
    const tab = page.getByRole('button', { name: 'Close OpenCode' });
    await tab.click({ timeout: SOON_MS });
    await tab.waitFor({ state: 'detached' });
  }

  async function move(file: string, folder: string): Promise<string> {
    await choose(file);
    await page.keyboard.press('Control+x');
    await row(folder).click({ timeout: SOON_MS });
    await page.keyboard.press('Control+v');
    return `${file} to ${folder}`;
  }

  async function duplicate(file: string): Promise<string> {
    await choose(file);
    await page.keyboard.press('Control+d');
    return file;
  }

  /** With another type a file may get another editor too. */
  async function rename(entry: string, name: string): Promise<string> {
    await chooseInMenu(entry, 'Rename');
    const dialog = page.getByRole('dialog', { name: /^(Rename|Change type)$/ });
    await dialog.getByRole('textbox').fill(name);
    const type = dialog.getByRole('combobox');
    const extension = pick(['.md', '.txt', '.json']);
    if (await type.isVisible()) await type.selectOption(extension);
    await confirm(dialog, 'Save');
    return `${entry} to ${name} ${extension}`;
  }

  async function remove(file: string): Promise<void> {
    await chooseInMenu(file, 'Delete…');
    await confirm(page.getByRole('alertdialog'), 'Delete');
  }

  async function chooseInMenu(entry: string, action: string): Promise<void> {
    await row(entry).click({ button: 'right', timeout: SOON_MS });
    await page.getByRole('menuitem', { name: action }).click({ timeout: SOON_MS });
  }

  /** A dialog that stays says why. */
  async function confirm(dialog: Locator, answer: string): Promise<void> {
    await dialog.getByRole('button', { name: answer }).click({ timeout: SOON_MS });
    const refusal = dialog.getByRole('alert');
    const ends = [
      dialog.waitFor({ state: 'hidden', timeout: SOON_MS }),
      refusal.waitFor({ timeout: SOON_MS }),
    ];
    await Promise.race(ends.map((end) => end.catch(() => {})));
    if (!(await dialog.isVisible())) return;
    const reason = await refusal.textContent({ timeout: SOON_MS });
    await page.keyboard.press('Escape');
    throw new Error(`It is refused: ${reason}`);
  }

  /** Does what makes an editor show another text, and writes down again what only the one before held. */
  async function keepWords(change: () => Promise<void>): Promise<void> {
    await delay(SETTLE_MS); // they look at it first
    const before = await read();
    await change();
    await delay(SETTLE_MS);
    const saved = readProject();
    for (const word of words.within(before)) {
      if (saved.includes(word.shown)) continue;
      word.saved = false;
      await vi.waitFor(() => writeAgain(word), PATIENCE_MS);
    }
  }

  async function writeAgain(word: Word): Promise<void> {
    await placeCursor();
    if (!(await put(word))) throw new Error(`${word.shown} is not taken.`);
  }

  /** Another text has taken the place of what this person has typed: they want both. */
  async function mendConflicts(): Promise<void> {
    const button = page.getByRole('button', { name: 'Bring back my text' }).first();
    while (await button.isVisible()) await keepWords(() => button.click({ timeout: SOON_MS }));
  }

  /** A document cannot be saved where it is: its text goes into another one. */
  async function saveElsewhere(file: string): Promise<void> {
    const notice = page.locator('.editor-inline-error').first();
    while (await notice.isVisible()) {
      await keepWords(async () => {
        await notice.getByRole('button', { name: 'Discard' }).click({ timeout: SOON_MS });
        const question = page.getByRole('alertdialog');
        await question.getByRole('button', { name: 'Discard' }).click({ timeout: SOON_MS });
        await choose(file);
      });
    }
  }

  /** Everything around the texts, too, such as what the window says of them. */
  const describe = async (): Promise<string> =>
    `${(await page.locator('body').innerText()).replaceAll(/\n+/g, ' | ')}\n${await read()}`;

  return Object.freeze({
    describe,
    openSideBySide,
    openBeside,
    closePane,
    choose,
    read,
    placeCursor,
    write,
    writeOn,
    writeAndWait,
    readName,
    readDocument,
    undo,
    redo,
    openConversation,
    readDraft,
    writeDraft,
    closeConversation,
    move,
    duplicate,
    rename,
    remove,
    mendConflicts,
    saveElsewhere,
  });
}

export type Person = ReturnType<typeof createPerson>;

function isAtEndOfLine(): boolean {
  const selection = getSelection();
  const line = selection?.focusNode?.parentElement?.closest('.cm-line');
  if (!line || !selection) return true;
  const rest = new Range();
  rest.selectNodeContents(line);
  rest.setStart(selection.focusNode!, selection.focusOffset);
  return !rest.toString().includes('»');
}
