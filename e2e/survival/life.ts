import { mkdtempSync, realpathSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { Page } from 'playwright';
import { createDice } from '#ui/fixtures/dice.ts';
import { createMortalApplication } from './application.ts';
import { createPerson, type Person } from './person.ts';
import { createProject } from './project.ts';
import { createWords } from './words.ts';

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
const CLOSE_ATTEMPTS = 6;

/** A person writes while programs change the same files, and the application is closed and killed, all by the seed. */
export async function liveThrough(seed: number, durationMs: number): Promise<Outcome> {
  const dice = createDice(seed);
  const { below, pick } = dice;
  const words = createWords(dice);
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'marrovek-survival-')));
  const project = createProject(folder, dice, words);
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
  async function attempt(what: string, deed: Deed): Promise<void> {
    try {
      note(`${what}: ${(await deed()) ?? 'done'}`);
    } catch (error) {
      note(`${what} fails: ${String(error).split('\n')[0]}`);
    }
  }

  const write = async () => (await sitDown()).write();
  const programWrites = () => application.betweenSaves(project.write);

  async function writeAtOnce(): Promise<void> {
    await Promise.all([
      attempt('the person', write),
      delay(below(40)).then(() => attempt('the program', programWrites)),
    ]);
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

  async function beginToWrite(): Promise<{ readonly end: Promise<void> }> {
    await sitDown(); // perhaps the application has to be started for that
    const end = attempt('the person', write);
    await delay(below(80));
    return { end };
  }

  async function closeWhileWriting(): Promise<void> {
    const writing = await beginToWrite();
    await close(pick(['window', 'system'])).catch((error: unknown) => void troubles.push(String(error)));
    await writing.end;
    words.expectAll();
    troubles.push(...project.findDamage());
  }

  async function killWhileWriting(victim: 'application' | 'browser'): Promise<void> {
    const writing = await beginToWrite();
    await application.kill(victim);
    await writing.end;
    noteSaved();
    words.forgetUnsaved();
  }

  /** A whole word that has been in a file has to stay in one. */
  function noteSaved(): void {
    for (const word of words.within(project.read())) word.saved ||= word.shown === word.text;
  }

  async function findLosses(): Promise<string[]> {
    const end = Date.now() + PATIENCE_MS;
    for (;;) {
      noteSaved();
      const lost = words.missingFrom(project.read()).filter(({ saved }) => saved);
      if (lost.length === 0 || Date.now() > end)
        return [...troubles, ...lost.map(({ shown }) => `${shown} is gone`)];
      await delay(50);
    }
  }

  const deeds: readonly (readonly [share: number, what: string, deed: Deed])[] = [
    [20, 'write', write],
    [8, 'write and wait', async () => (await sitDown()).writeAndWait()],
    [22, 'choose', async () => (await sitDown()).choose(pick(project.files()))],
    [15, 'a program writes', programWrites],
    [7, 'both write', writeAtOnce],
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
    return { losses, story: [...story, application.log()].join('\n') };
  } finally {
    await application.end();
    project.remove();
  }
}
