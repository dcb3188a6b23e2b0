import { appendFileSync, existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import path from 'node:path';

/**
 * An automated run of the real application. Everything it would do outside its windows happens in one folder:
 *
 *     data/           the application-data folder          documents/   the Documents folder
 *     picks.json      answers of the next file dialogs, a list of lists of paths
 *     opened.jsonl    what was handed to the system's own programs, a line each
 */
export interface TestRun {
  readonly applicationData: string;
  readonly documents: string;
  /** False with MARROVEK_TEST_WINDOWS=1, for runs that need a window manager. */
  readonly headless: boolean;
  /** The answer of the next file dialog; empty (cancelled) when the test prepared none. */
  takePick(): readonly string[];
  recordOpened(what: { kind: 'address' | 'path' | 'reveal'; target: string }): void;
}

/** Null unless MARROVEK_TEST_FOLDER names a folder; packaged builds must not ask. */
export function readTestRun(environment: NodeJS.ProcessEnv = process.env): TestRun | null {
  const folder = environment['MARROVEK_TEST_FOLDER'];
  if (!folder) return null;
  const place = (name: string) => path.join(path.resolve(folder), name);
  mkdirSync(place('data'), { recursive: true });
  mkdirSync(place('documents'), { recursive: true });

  function takePick(): readonly string[] {
    if (!existsSync(place('picks.json'))) return [];
    const picks: string[][] = JSON.parse(readFileSync(place('picks.json'), 'utf8'));
    const next = picks.shift() ?? [];
    writeFileSync(place('picks.json.new'), JSON.stringify(picks));
    renameSync(place('picks.json.new'), place('picks.json'));
    return next;
  }

  return Object.freeze({
    applicationData: place('data'),
    documents: place('documents'),
    headless: environment['MARROVEK_TEST_WINDOWS'] !== '1',
    takePick,
    recordOpened: (what: object) => appendFileSync(place('opened.jsonl'), `${JSON.stringify(what)}\n`),
  });
}
