/*
 * Fills a fresh folder with documents of known content and returns functions that act on them as
 * other programs would: adding words, moving, taking away, bringing back and locking. Files may
 * change name and place at any time, so they are recognised by content: the added words are
 * stripped and the rest is compared with the originals. Taking away, bringing back and looking for
 * damage share one map of what is outside the project. A word that is added is also recorded in
 * the shared collection of words, so that its loss can be noticed later.
 */
import { isUtf8 } from 'node:buffer';
import { spawnSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { isTemporaryName } from '#local-api/files/temporary-path.ts';
import type { Dice } from '#ui/fixtures/dice.ts';
import { withoutWords, type Words } from './words.ts';

/**
 * The bytes are what a file must come back to once the words are stripped; the line ending tells
 * the stripping which added empty lines to drop.
 */
interface Original {
  readonly bytes: Buffer;
  readonly lineEnding: string;
}

/**
 * Each line made from these begins with "The", and the T is what write() looks for when it seeks a
 * place for a word.
 */
const LINES = ['first', 'second', 'third', 'fourth', 'fifth', 'sixth', 'seventh', 'eighth'];

/** What the files hold of their own, by the names they have at first. */
const ORIGINALS: Readonly<Record<string, Original>> = {
  'plain.txt': describe('plain', '\n'),
  'notes.md': describe('notes', '\n', { marks: ['# ', '', '- ', '- [ ] ', '~~~js\n', '~~~\n> '] }),
  'table.md': { bytes: Buffer.from(writeTable()), lineEnding: '\n' },
  'windows.txt': describe('windows', '\r\n', { mark: '\uFEFF' }),
  'open-end.txt': describe('open end', '\n', { end: '' }),
  'mixed.txt': describe('mixed', '\r\n', { end: '\n' }),
  'plants.csv': { bytes: Buffer.from(writeRows()), lineEnding: '\r\n' },
  'spring.zodiradoz': { bytes: Buffer.from(writeFlow()), lineEnding: '\n' },
  'latin.txt': { bytes: Buffer.from('The first line of caf\xE9.\r\nThe end.', 'latin1'), lineEnding: '\r\n' },
};
const PLACES = ['', 'drafts', 'letters'];

function describe(
  name: string,
  lineEnding: string,
  { mark = '', end = lineEnding, marks = [] as readonly string[] } = {},
): Original {
  // In notes.md, index 4 gives "~~~js", a line break and "The fifth line of notes."; index 5
  // closes that block and starts a quote. Lines beyond the marks get none.
  const lines = LINES.map((line, index) => `${marks[index] ?? ''}The ${line} line of ${name}.`);
  return { bytes: Buffer.from(mark + lines.join(lineEnding) + end), lineEnding };
}

/** Between two lines, with cells that stand in no order. */
function writeTable(): string {
  const rows = LINES.map((line) => `| The ${line} | row of |a|`);
  return ['The line above.', rows[0], '|-|-|-|', ...rows.slice(1), 'The line below.', ''].join('\n');
}

function writeRows(): string {
  // One quoted cell holds both a comma and doubled quotes, so splitting a row at its commas would
  // break it.
  return LINES.map((line) => `The ${line},"row of ""green"" plants, too"\r\n`).join('');
}

function writeFlow(): string {
  const steps = LINES.slice(0, 4).map((line, index) => {
    return { id: `s${index}`, agent: 'codex', prompt: `The ${line} step.`, enabled: true };
  });
  const flow = { kind: 'zodiradoz', version: 1, title: 'Spring', description: '', steps };
  // The indentation matters: it makes JSON.stringify put a space after each colon, and write()
  // searches for "prompt": " with exactly that space.
  return `${JSON.stringify(flow, null, 2)}\n`;
}

/** A folder with documents, and the programs that work in it besides the application. */
export function createProject(folder: string, { pick, chance, below }: Dice, words: Words) {
  const root = path.join(folder, 'garden');
  /** What a program has taken out of the project, and will bring back. */
  const away = path.join(folder, 'away');
  // The empty place is the root itself. This loop also creates the outer folder, which the next
  // line needs, as that one is not recursive.
  for (const place of PLACES) mkdirSync(path.join(root, place), { recursive: true });
  mkdirSync(away);
  for (const [name, { bytes }] of Object.entries(ORIGINALS)) {
    writeFileSync(path.join(root, pick(PLACES), name), bytes);
  }
  // From the path inside "away" to the path it had in the project. The parked name is a mere
  // number, so only this map knows the way back.
  const taken = new Map<string, string>();

  const list = (from = root): string[] =>
    readdirSync(from, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile() && !isTemporaryName(entry.name))
      .map((entry) => path.join(entry.parentPath, entry.name));
  // Direct children only. Renamed folders go straight into the root, so these functions never nest
  // one in another.
  const folders = (from = root): string[] =>
    readdirSync(from, { withFileTypes: true })
      .filter((entry) => entry.isDirectory())
      .map((entry) => path.join(from, entry.name));
  const nameOf = (file: string): string => path.relative(root, file);
  // Keeps latin.txt out of write(): its lone \xE9 is not valid UTF-8, and saving it as text would
  // change its bytes.
  const isText = (file: string): boolean => isUtf8(readFileSync(file));

  /** Adds a word at the start of a line or of a prompt, in any file or in this one. */
  function write(name?: string): string {
    const files = list().filter((file) => isText(file) && (name === undefined || nameOf(file) === name));
    if (files.length === 0) return 'nowhere';
    const file = pick(files);
    const word = words.create();
    const text = readFileSync(file, 'utf8');
    // A word may stand before a line's "The", before an earlier word, or at the start of a prompt.
    // In table.md only the lines above and below the table qualify, since its rows begin with a
    // bar.
    const starts = [...text.matchAll(/(?<=^|"prompt": ")(?=[«T])/gm)].map(({ index }) => index);
    const at = starts.length > 0 ? pick(starts) : 0;
    const bytes = text.slice(0, at) + word.text + text.slice(at);
    if (chance(0.5)) writeFileSync(file, bytes);
    else {
      // Written beside the file and moved over it, the new text appears all at once. This way
      // needs a writable folder, whereas overwriting in place does not.
      writeFileSync(`${file}~`, bytes);
      renameSync(`${file}~`, file);
    }
    // Set only after the write: if that throws, as in a locked folder, the word stays unshown and
    // nobody expects to find it.
    word.shown = word.text;
    word.saved = true;
    return `${word.text} in ${nameOf(file)}`;
  }

  function rename(): string {
    const from = pick([...list(), ...folders()]);
    // The extension alone tells the two apart, so names in ORIGINALS need one and names in PLACES
    // must not have one.
    const isFolder = !path.extname(from);
    const to = isFolder
      ? path.join(root, `folder ${below(1000)}`)
      : path.join(pick([root, ...folders()]), path.basename(from));
    // Also covers a file whose own folder was picked, and keeps the move from replacing something
    // else.
    if (existsSync(to)) return 'nothing';
    renameSync(from, to);
    return `${nameOf(from)} to ${nameOf(to)}`;
  }

  function takeAway(): string {
    const from = pick([...list(), ...folders()]);
    const to = path.join(away, String(taken.size + below(1_000_000)));
    renameSync(from, to);
    taken.set(to, from);
    return nameOf(from);
  }

  function bringBack(): string {
    const names = [...taken.values()].map(nameOf);
    for (const [from, to] of taken) {
      // The parent may have been renamed or taken away in the meantime.
      mkdirSync(path.dirname(to), { recursive: true });
      // An occupied place is not overwritten. The entry stays in the map, and the next call tries
      // again.
      if (existsSync(to)) continue;
      renameSync(from, to);
      taken.delete(from);
    }
    return names.join();
  }

  /** Nothing can be saved in the folder any more. */
  function lock(): string {
    const target = pick([root, ...folders()]);
    setWritable(target, false);
    return nameOf(target) || 'all';
  }

  function unlock(): void {
    // No record is kept of what was locked, so every folder is opened, including those that are
    // away at the moment.
    for (const target of [root, ...folders(), ...folders(away)]) setWritable(target, true); // by their names of now
  }

  /** One file, or everything. What is just being moved may be missing. */
  const read = (file?: string): string =>
    (file === undefined ? [...list(), ...list(away)] : [path.join(root, file)]).map(readIfThere).join('\n');

  /** Files whose own bytes have changed, and those that are gone. */
  function findDamage(): string[] {
    const originals = list().map((file) => [file, findOriginal(readFileSync(file))] as const);
    const damaged = originals.flatMap(([file, original]) =>
      original ? [] : [`${nameOf(file)} holds ${JSON.stringify(readFileSync(file, 'utf8'))}`],
    );
    const gone = Object.keys(ORIGINALS).filter(
      (name) => !originals.some(([, original]) => original === name),
    );
    // While anything is away, a missing original may simply be there, so only changed contents are
    // reported.
    return taken.size > 0 ? damaged : [...damaged, ...gone.map((name) => `${name} is gone`)];
  }

  /** Those of which there is another one. */
  function copies(): string[] {
    const files = list().map((file) => [file, findOriginal(readFileSync(file))] as const);
    // Every file of such a group is returned, not just the later ones. Files that match no
    // original never count.
    const isCopy = (original: string | undefined): boolean =>
      original !== undefined && files.filter(([, other]) => other === original).length > 1;
    return files.flatMap(([file, original]) => (isCopy(original) ? [file] : []));
  }

  return Object.freeze({
    root,
    files: () => list().map(nameOf),
    texts: () => list().filter(isText).map(nameOf),
    folders: () => folders().map(nameOf),
    write,
    rename,
    takeAway,
    bringBack,
    lock,
    unlock,
    read,
    copies: () => copies().map(nameOf),
    findDamage,
    remove() {
      // Even a forced removal cannot delete entries from a locked folder.
      unlock();
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  });
}

function readIfThere(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return '';
  }
}

function findOriginal(found: Buffer): string | undefined {
  // The plain comparison comes first, as it is the only one that can recognise latin.txt. For the
  // others «0·сад»The first line of plain. counts as The first line of plain.
  const isOriginal = ({ bytes, lineEnding }: Original): boolean =>
    found.equals(bytes) || (isUtf8(found) && withoutWords(found.toString(), lineEnding) === bytes.toString());
  return Object.keys(ORIGINALS).find((name) => isOriginal(ORIGINALS[name]!));
}

/** No permission stops the system's administrator, but a mark of the file system does. */
function setWritable(folder: string, writable: boolean): void {
  // Windows has no getuid, hence the optional call; it then falls through to chmod.
  if (process.getuid?.() === 0) spawnSync('chattr', [writable ? '-i' : '+i', folder]);
  else chmodSync(folder, writable ? 0o755 : 0o555);
}
