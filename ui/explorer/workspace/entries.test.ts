/*
 * Checks the rules for new entries and for pasting without drawing anything. Tables of typed names
 * cover the accepted and the refused cases, the content of new files is compared as text or parsed
 * JSON, and pasting runs against a port that records its moves.
 */
import { expect, test } from 'vitest';
import type { DataNode } from '../../core/data-node.ts';
import { createNewFileContent, validateEntryName, type EntryKind } from './entry-names.ts';
import { canPasteInto, pasteFileClipboard } from './file-clipboard.ts';

// The pairs show when an ending counts as present. For text any ending will do, and .prettierrc is
// itself one, so nothing is added; for csv .json is unknown, so rows.json becomes rows.json.csv.
// Slides are the reverse case and lose their ending.
test.each<[EntryKind, string, string]>([
  ['markdown', ' Notes ', 'Notes.md'],
  ['markdown', 'Notes.MDX', 'Notes.MDX'],
  ['text', 'readme', 'readme.txt'],
  ['text', '.prettierrc', '.prettierrc'],
  ['text', 'todo.log', 'todo.log'],
  ['json', 'rows.jsonl', 'rows.jsonl'],
  ['csv', 'rows.json', 'rows.json.csv'],
  ['html', 'page.htm', 'page.htm'],
  ['zodiradoz', 'Frost.zodiradoz.json', 'Frost.zodiradoz.json'],
  ['zodiradoz', 'Frost.json', 'Frost.json.zodiradoz'],
  ['slides', 'Talk.marrovekapp', 'Talk'],
  ['app', 'Shop', 'Shop.marrovekapp'],
  ['contextMap', 'Overview', 'Overview.contextmap'],
  ['folder', ' My plans ', 'My plans'],
])('a new %s called %j becomes %j', (kind, typed, name) => {
  expect(validateEntryName(kind, typed)).toBe(name);
});

// The order of the checks decides the code: "a/\0" breaks two rules, and the slash is looked at
// before the null character. " .. " is refused because trimming comes first.
test.each([
  ['markdown', '  ', 'name-required'],
  ['markdown', ' .. ', 'name-invalid'],
  ['markdown', 'a/\0', 'name-invalid'],
  ['markdown', 'a\0', 'name-unsupported'],
  ['slides', 'Frost: why?', 'name-unsupported'],
] as const)('a new %s can’t be called %j', (kind, typed, code) => {
  expect(() => validateEntryName(kind, typed)).toThrow(expect.objectContaining({ code }));
});

test('a new table has its columns in every row', () => {
  const templates = {
    csvHeaders: ['a', 'b', 'c'],
    zodirAdoz: { title: 'Sow', prompts: ['Dig.', 'Sow.'] },
  } as const;
  // Three columns need two commas in each of the two empty rows, and the text ends with a line
  // break.
  expect(createNewFileContent('csv', templates)).toBe('a,b,c\n,,\n,,\n');
  expect(JSON.parse(createNewFileContent('zodiradoz', templates))).toMatchObject({
    title: 'Sow',
    steps: [{ prompt: 'Dig.' }, { prompt: 'Sow.' }],
  });
});

const node = (path: string, type: DataNode['type'] = 'file'): DataNode => ({
  id: path,
  path,
  name: path.split('/').at(-1)!,
  type,
});

test('an entry that cannot be moved does not stop the others, and one that is there already stays', async () => {
  const moved: string[] = [];
  const port = {
    listChildren: async () => [],
    async moveNode(from: string, to: string) {
      // Throws before the move is recorded, so the list holds successful moves only.
      if (from === 'b.md') throw new Error('An item with that name already exists.');
      moved.push(`${from} to ${to}`);
    },
  };
  const nodes = [node('a.md'), node('b.md'), node('docs/c.md')];
  const outcome = await pasteFileClipboard(port, { mode: 'cut', nodes }, 'docs');
  // b.md failed, and docs/c.md is already in the target folder, so storage is asked to move
  // neither of them there successfully: only a.md is recorded.
  expect(moved).toEqual(['a.md to docs/a.md']);
  // The file that was already there counts as completed and keeps its very node, while a.md gets a
  // new node with the new path. A failure carries the message of storage.
  expect(outcome).toMatchObject({
    completedSourcePaths: ['a.md', 'docs/c.md'],
    destinationPaths: ['docs/a.md', 'docs/c.md'],
    destinationNodes: [{ id: 'docs/a.md', name: 'a.md' }, nodes[2]],
    failures: [{ path: 'b.md', name: 'b.md', message: 'An item with that name already exists.' }],
  });
});

test('a folder is not pasted into itself', () => {
  const clipboard = { mode: 'copy', nodes: [node('docs', 'folder')] } as const;
  // Comparing bare prefixes would refuse docs2 as well, though it is only a neighbour of docs.
  // Null is the root.
  expect(['docs', 'docs/old', 'docs2', null].map((target) => canPasteInto(clipboard, target))).toEqual([
    false,
    false,
    true,
    true,
  ]);
});
