import { mkdtempSync, realpathSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { Page } from 'playwright';
import { createDice } from '#ui/fixtures/dice.ts';
import { installOpenCode } from '../talk-to-agent.ts';
import { createMortalApplication } from './application.ts';
import { createPerson, type Person } from './person.ts';
import { createProject } from './project.ts';
import { createWords, type Word } from './words.ts';

export interface Outcome {
  /** Nothing when all is well. */
  readonly losses: readonly string[];
  /** What has happened, and then what the application has said. */
  readonly story: string;
}

/** Returns what it was done to. */
type Deed = () => string | void | Promise<string | void>;

/** A file that is being moved or replaced may be out of sight for a moment. */
const PATIENCE_MS = 20_000;
const SAVE_MS = 5_000;
const CLOSE_ATTEMPTS = 6;

/** A person writes while programs change the same files, and the application is closed and killed, all by the seed. */
export async function liveThrough(seed: number, durationMs: number): Promise<Outcome> {
  const dice = createDice(seed);
  const { below, chance, pick } = dice;
  const words = createWords(dice);
  /** What is written to an agent and never sent. No file has it. */
  const draft = createWords(dice);
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'marrovek-survival-')));
  const project = createProject(folder, dice, words);
  installOpenCode(folder);
  const application = createMortalApplication(folder, project.root);
  const began = Date.now();
  const story: string[] = [];
  const troubles: string[] = [];
  const note = (what: string) => void story.push(`${((Date.now() - began) / 1000).toFixed(2)} ${what}`);

  let seat: { page: Page; person: Person } | null = null;
  async function sitDown(): Promise<Person> {
    const page = await application.window();
    if (seat?.page !== page) seat = { page, person: createPerson(page, dice, words, project.read) };
    return seat.person;
  }

  /** People and programs also try what can't be done: the file has just gone, or the window has. */
  async function attempt(what: string, deed: Deed): Promise<boolean> {
    try {
      note(`${what}: ${(await deed()) ?? 'done'}`);
      return true;
    } catch (error) {
      note(`${what} fails: ${String(error).split('\n')[0]}`);
      return false;
    }
  }

  /** Whatever is slow has some time to show them. */
  async function expectIn(place: string, findMissing: () => readonly Word[] | Promise<readonly Word[]>) {
    const end = Date.now() + PATIENCE_MS;
    let missing = await findMissing();
    while (missing.length > 0 && Date.now() < end) {
      await delay(50);
      missing = await findMissing();
    }
    troubles.push(...missing.map(({ shown }) => `${shown} is not in ${place}`));
  }

  const write = async () => (await sitDown()).write();
  const programWrites = () => application.betweenSaves(project.write);

  async function writeAtOnce(): Promise<void> {
    await Promise.all([
      attempt('the person', write),
      delay(below(40)).then(() => attempt('the program', programWrites)),
    ]);
  }

  /** Looks at an earlier text while a program writes into it, and comes back or writes on from there. */
  async function reconsider(): Promise<string> {
    const person = await sitDown();
    await person.write();
    const name = await person.readName();
    const file = project.files().find((each) => path.basename(each) === name);
    if (file === undefined || !(await isSaved(person, file))) return `${name} is not saved`;
    const before = words.within(await person.readDocument());
    const steps = 1 + below(5);
    await person.undo(steps);
    const earlier = await person.readDocument();
    const taken = before.filter(({ shown }) => !earlier.includes(shown));
    const shown = taken.map((word) => word.shown);
    const what = `${steps} steps in ${file} take back ${shown.join()}`;
    const isEarlierSaved = await isSaved(person, file);
    words.forgetTaken(taken, earlier);
    if (isEarlierSaved && chance(0.2)) return `${what}; ${await person.write()}`;
    if (isEarlierSaved && chance(0.7)) {
      await attempt('a program', () => application.betweenSaves(() => project.write(file)));
      await isSaved(person, file); // they see it first
    }
    await person.redo(steps);
    for (const [index, word] of taken.entries()) word.shown = shown[index]!;
    await expectIn('the text after redo', async () => {
      const text = await person.readDocument();
      return taken.filter((word) => !text.includes(word.shown));
    });
    return what;
  }

  /**
   * The document and its file hold the same words. Who takes some away, or brings them back, at the very moment in which a
   * program adds others there may have to choose between two texts.
   */
  async function isSaved(person: Person, file: string): Promise<boolean> {
    for (const end = Date.now() + SAVE_MS; Date.now() < end; await delay(20)) {
      const [shown, saved] = [await person.readDocument(), project.read(file)].map(words.within);
      if (shown!.length === saved!.length && shown!.every((word) => saved!.includes(word))) return true;
    }
    return false;
  }

  /** What has not been sent is there again whenever a conversation is open. */
  async function turnToAgent(): Promise<void> {
    const person = await sitDown();
    await person.openConversation();
    await expectIn('the draft', async () => draft.missingFrom(await person.readDraft()));
  }

  async function writeToAgent(): Promise<string> {
    await turnToAgent();
    return (await sitDown()).writeDraft(draft.create());
  }

  async function deleteCopy(): Promise<string> {
    const file = pick(project.copies());
    if (!file) return 'there is none';
    const person = await sitDown();
    await person.choose(file);
    const given = words.within(project.read(file) + (await person.read())); // some may not be saved yet
    await person.remove(file);
    const left = project.read();
    for (const word of given) if (!left.includes(word.shown)) word.shown = '';
    return file;
  }

  /** What could not be saved is saved somewhere else, so that nothing has to be given up. */
  async function close(how: 'window' | 'system'): Promise<void> {
    if (await application.close(how)) return;
    project.unlock();
    project.bringBack();
    for (let tries = 0; tries < CLOSE_ATTEMPTS; tries += 1) {
      note('it asks to stay open');
      const person = await sitDown();
      await attempt('mend conflicts', person.mendConflicts);
      await attempt('save elsewhere', () => person.saveElsewhere(project.texts()[0]!));
      if (await application.close('window')) return; // the system would insist
    }
    throw new Error('It never closes, although everything can be saved.');
  }

  async function beginToWrite(): Promise<{ readonly end: Promise<unknown> }> {
    const person = await sitDown(); // perhaps the application has to be started for that
    const isDraft = chance(0.3);
    const hasBegun = await attempt('begin', isDraft ? turnToAgent : person.placeCursor);
    // Without the cursor in its place, a new line would come into the middle of another.
    if (!hasBegun) return { end: Promise.resolve() };
    const end = attempt('the person', () => (isDraft ? person.writeDraft(draft.create()) : person.writeOn()));
    await delay(below(80));
    return { end };
  }

  async function closeWhileWriting(): Promise<void> {
    const writing = await beginToWrite();
    await close(pick(['window', 'system'])).catch((error: unknown) => void troubles.push(String(error)));
    await writing.end;
    for (const book of [words, draft]) book.expectAll();
    troubles.push(...project.findDamage());
  }

  async function killWhileWriting(victim: 'application' | 'browser'): Promise<void> {
    const writing = await beginToWrite();
    await application.kill(victim);
    await writing.end;
    noteSaved();
    for (const book of [words, draft]) book.forgetUnsaved();
  }

  /** A whole word that has been in a file has to stay in one. */
  function noteSaved(): void {
    const saved = [...words.within(project.read()), ...draft.within(application.readKept())];
    for (const word of saved) word.saved ||= word.shown === word.text;
  }

  async function findLosses(): Promise<readonly string[]> {
    await expectIn('the files', () => {
      noteSaved();
      return words.missingFrom(project.read()).filter(({ saved }) => saved);
    });
    return troubles;
  }

  const deeds: readonly (readonly [share: number, what: string, deed: Deed])[] = [
    [20, 'write', write],
    [8, 'write and wait', async () => (await sitDown()).writeAndWait()],
    [22, 'choose', async () => (await sitDown()).choose(pick(project.files()))],
    [15, 'a program writes', programWrites],
    [7, 'both write', writeAtOnce],
    [8, 'undo', reconsider],
    [5, 'write to the agent', writeToAgent],
    [2, 'close the conversation', async () => (await sitDown()).closeConversation()],
    [2, 'close a pane', async () => (await sitDown()).closePane()],
    [2, 'open beside', async () => (await sitDown()).openBeside(pick(project.files()))],
    [5, 'move', async () => (await sitDown()).move(pick(project.files()), pick(project.folders()))],
    [
      2,
      'rename',
      async () =>
        (await sitDown()).rename(pick([...project.files(), ...project.folders()]), `new ${below(1000)}`),
    ],
    [1, 'duplicate', async () => (await sitDown()).duplicate(pick(project.files()))],
    [1, 'delete a copy', deleteCopy],
    [2, 'mend conflicts', async () => (await sitDown()).mendConflicts()],
    [2, 'a program renames', project.rename],
    [2, 'a program takes away', project.takeAway],
    [3, 'a program brings back', project.bringBack],
    [2, 'nothing can be saved', project.lock],
    [3, 'everything can be saved', project.unlock],
    [3, 'close', closeWhileWriting],
    [1, 'kill the application', () => killWhileWriting('application')],
    [1, 'kill the browser', () => killWhileWriting('browser')],
  ];
  const hat = deeds.flatMap((deed) => Array.from({ length: deed[0] }, () => deed));

  try {
    await (await sitDown()).openSideBySide(project.files().slice(0, 2));
    let losses: readonly string[] = [];
    while (losses.length === 0 && Date.now() - began < durationMs) {
      const [, what, deed] = pick(hat);
      await attempt(what, deed);
      losses = await findLosses();
    }
    if (losses.length === 0) {
      project.unlock();
      project.bringBack();
      await attempt('close for good', closeWhileWriting);
      losses = await findLosses();
    }
    if (losses.length > 0) await attempt('the window shows', async () => (await sitDown()).describe());
    return { losses, story: [...story, `The files hold:\n${project.read()}`, application.log()].join('\n') };
  } finally {
    await application.end();
    project.remove();
  }
}
