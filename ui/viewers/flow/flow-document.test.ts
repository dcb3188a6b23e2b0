/*
 * Checks that a flow survives reading, editing, merging and writing without losing what the file
 * held. Most tests build a flow from plain values through `read`, so they go through the real
 * parser, and compare either the steps or the JSON that would be written. The edits return new
 * flows and are chained, and where nothing should change the very same object is expected. The
 * last tests cover the text that is sent to the agents and the mentions found in a prompt.
 */
import { expect, test } from 'vitest';
import { mergeJsonTexts } from '../../documents/models/merge-records.ts';
import {
  compileZodirAdozRun,
  extractZodirAdozMentions,
  parseZodirAdozDocument,
  serializeZodirAdozDocument,
  type ZodirAdozDocument,
} from './flow-document.ts';
import {
  appendStep,
  changeStep,
  deleteStep,
  duplicateStep,
  moveStepBeside,
  moveStepBy,
} from './flow-edits.ts';

/**
 * Differs from the texts used in the tests, so a default that slips in can be seen.
 */
const defaults = { title: 'New', prompts: ['First.', 'Second.'] } as const;

/**
 * Throws on a failed parse, so a broken sample fails with the parser's own message and not at a
 * later comparison.
 */
function read(value: unknown): ZodirAdozDocument {
  const result = parseZodirAdozDocument(JSON.stringify(value), defaults);
  if (!result.ok) throw new Error(result.error);
  return result.document;
}

const written = (flow: ZodirAdozDocument) => JSON.parse(serializeZodirAdozDocument(flow));
const flowOf = (...ids: readonly string[]) =>
  read({ title: 'Beds', steps: ids.map((id) => ({ id, prompt: `Dig ${id}.` })) });
/**
 * One letter for each step, so that an order reads as "bca".
 */
const idsOf = ({ steps }: ZodirAdozDocument): string => steps.map(({ id }) => id).join('');

// Blank content never reaches `JSON.parse`, and null is taken as an empty object. Both then have
// no steps, like the empty list, and get the default prompts.
test.each([
  ['nothing', ''],
  ['blanks', ' \n'],
  ['null', 'null'],
  ['no steps', '{"steps":[]}'],
])('%s gives the two steps of a new flow', (_what, content) => {
  const { ok, document } = parseZodirAdozDocument(content, defaults);
  expect(ok).toBe(true);
  expect(document).toMatchObject({ title: 'New', steps: [{ prompt: 'First.' }, { prompt: 'Second.' }] });
});

test.each([
  ['a missing comma', '{"kind":"zodiradoz" "version":1}', /JSON/],
  ['conflict marks', '<<<<<<< ours\n{}\n=======\n{}\n>>>>>>> theirs\n', /JSON/],
  ['another list', '[{"prompt":"Dig."}]', /no flow/],
  ['steps that are no list', '{"steps":{"one":"Dig."}}', /no list/],
  ['a million steps', `{"steps":[${'{},'.repeat(1_000_000)}{}]}`, /too many/],
])('%s is no flow, so that no edit writes over it', (_what, content, reason) => {
  // The reason matters too: without it, a case could pass because it failed for something else.
  expect(parseZodirAdozDocument(content, defaults)).toMatchObject({
    ok: false,
    error: expect.stringMatching(reason),
  });
});

test('the older form is read, and written in the new one', () => {
  // The blank title gives way to the default. `enabled` holds a text and not the value false, so
  // the step counts as switched on.
  const flow = read({ title: ' ', blocks: [{ content: 'Dig.', enabled: 'false' }] });
  // Compared as a whole, so a leftover `blocks` or `content` beside the new fields would fail
  // here.
  expect(written(flow)).toEqual({
    kind: 'zodiradoz',
    version: 1,
    title: 'New',
    description: '',
    steps: [{ id: flow.steps[0]!.id, agent: 'codex', prompt: 'Dig.', enabled: true }],
  });
});

test('what a newer version has written stays through every edit', () => {
  // The brackets around `__proto__` make it a field of its own; written plainly it would set the
  // prototype and be missing from the JSON.
  const newer = {
    kind: 'flow',
    version: 2,
    title: 'Beds',
    description: 'In spring',
    steps: [
      { id: 'a', agent: 'gardener', prompt: 'Dig.', enabled: true, folder: 'Plans' },
      'a note between',
      { id: 'b', agent: 'opencode', prompt: 'Sow.', enabled: false, content: { hours: 3 } },
    ],
    schedule: 'daily',
    ['__proto__']: { odd: true },
  };
  const text = `${JSON.stringify(newer, null, 2)}\n`;
  let flow = read(newer);
  // Without an edit the text must come back to the last character, including the order of fields
  // and the note in the second place.
  expect(serializeZodirAdozDocument(flow)).toBe(text);

  flow = changeStep(flow, 'a', { prompt: 'Dig deep.' });
  // From a, b the order becomes b, a, then b, a, copy, then b, a, copy, added; without b it ends
  // as a, copy, added.
  flow = moveStepBy(flow, 'b', -1);
  flow = duplicateStep(flow, 'a');
  flow = deleteStep(appendStep(flow), 'b');
  const [first, note, copy, added] = written(flow).steps;
  expect(first).toEqual({ ...(newer.steps[0] as object), prompt: 'Dig deep.' });
  // The note is no step and takes no part in the moves. It is put back at index 1, where it was
  // read.
  expect(note).toBe('a note between');
  // The copy keeps even the unknown `folder`; its id alone is new, with 12 random hex digits.
  expect(copy).toEqual({ ...first, id: expect.stringMatching(/^step_[\da-f]{12}$/) });
  expect(added).toMatchObject({ agent: 'gardener', prompt: '' });
  expect(written(flow)).toMatchObject({ kind: 'flow', version: 2, schedule: 'daily' });
  expect(serializeZodirAdozDocument(flow)).toContain('"__proto__": {\n    "odd": true');
});

test('steps that share an id or have none get their own, the same at every reading', () => {
  // The first "a" keeps its id. The second would get number 1, but the last step already has that,
  // so it gets 2 and the step without an id gets 3.
  const steps = [{ id: 'a' }, { id: 'a' }, {}, { id: 'step_000000000001' }];
  const [one, other] = [read({ steps }), read({ steps })];
  expect(new Set(one.steps.map(({ id }) => id)).size).toBe(4);
  expect(one.steps[0]!.id).toBe('a');
  expect(other).toEqual(one);
  // With the shared id still in place, this edit would have changed two steps.
  expect(changeStep(one, 'a', { prompt: 'Dig.' }).steps.map(({ prompt }) => prompt)).toEqual([
    'Dig.',
    '',
    '',
    '',
  ]);
});

test('the changes of two people are both in a file that can be read', () => {
  const base = flowOf('a', 'b', 'c');
  const mine = appendStep(changeStep(base, 'a', { prompt: 'Dig a, and rake.' }));
  const theirs = deleteStep(changeStep(base, 'b', { prompt: 'Water b.', agent: 'opencode' }), 'c');
  // The common base comes first, then the two changed versions, all as the text that would be
  // saved.
  const merged = mergeJsonTexts(
    ...([base, mine, theirs].map(serializeZodirAdozDocument) as [string, string, string]),
  );
  // The step c is gone, both prompts are changed, and the step that was added stands last.
  const { steps } = read(JSON.parse(merged!));
  expect(steps.map(({ prompt, agent }) => [prompt, agent])).toEqual([
    ['Dig a, and rake.', 'codex'],
    ['Water b.', 'opencode'],
    ['', 'codex'],
  ]);
});

test('a dropped step lies beside the one it was dropped on', () => {
  // Taking a out leaves b, c, and the place is then counted beside c: after it gives bca, before
  // it bac.
  const flow = flowOf('a', 'b', 'c');
  expect(idsOf(moveStepBeside(flow, 'a', 'c', 'after'))).toBe('bca');
  expect(idsOf(moveStepBeside(flow, 'a', 'c', 'before'))).toBe('bac');
  expect(idsOf(moveStepBeside(flow, 'c', 'a', 'after'))).toBe('acb');
});

test.each<[string, (flow: ZodirAdozDocument) => ZodirAdozDocument]>([
  ['on itself', (flow) => moveStepBeside(flow, 'a', 'a', 'after')],
  ['where it lies', (flow) => moveStepBeside(flow, 'a', 'b', 'before')],
  ['from another flow', (flow) => moveStepBeside(flow, 'x', 'b', 'before')],
  ['up from the top', (flow) => moveStepBy(flow, 'a', -1)],
  ['down from the end', (flow) => moveStepBy(flow, 'b', 1)],
])('a step that moves %s changes nothing', (_where, move) => {
  const flow = flowOf('a', 'b');
  // `toBe` asks for the same object, so a copy with equal steps would fail.
  expect(move(flow)).toBe(flow);
});

test('the last step stays', () => {
  const flow = deleteStep(flowOf('a', 'b'), 'a');
  // A file without steps would be read as a new flow, and the default prompts would appear in
  // place of what was deleted.
  expect(deleteStep(flow, 'b')).toBe(flow);
});

test('only steps that are switched on and say something are run, and they are counted without a gap', () => {
  // The first is switched off and the third is blank, so the second becomes step 1 and the fourth
  // step 2. The last names no agent and gets Codex.
  const steps = [
    { prompt: 'Dig.', enabled: false },
    { prompt: '  Sow.\n', agent: 'cursor-cli' },
    { prompt: ' ' },
    { prompt: 'Water.' },
  ];
  const sections = '## Step 1: Cursor CLI\nSow.\n\n## Step 2: Codex\nWater.';
  // An empty description still takes its place among the joined parts, which makes the six line
  // breaks after the title.
  expect(compileZodirAdozRun(read({ title: 'Beds', steps }))).toEqual({
    enabledSteps: 2,
    promptBundle: `# Beds\n\n\n\n\n\n${sections}`,
  });
  expect(compileZodirAdozRun(read({ title: 'Beds', description: 'In spring', steps })).promptBundle).toBe(
    `# Beds\n\n\nIn spring\n\n\n\n${sections}`,
  );
  // With no sections the line breaks at the end are trimmed away, and the title alone is left.
  expect(compileZodirAdozRun(read({ title: 'Beds', steps: [{}] }))).toEqual({
    enabledSteps: 0,
    promptBundle: '# Beds',
  });
});

test('finds the files that a prompt mentions, and no mail addresses', () => {
  // The mail address is passed over because a letter stands before its sign. The second mention of
  // the plan follows a comma and counts, but is listed once, and the lone sign at the end has no
  // name after it.
  const prompt = '@plan.md and (@notes/a-b.md), to anna@garden.example,@plan.md\n@';
  expect(extractZodirAdozMentions(prompt)).toEqual(['@plan.md', '@notes/a-b.md']);
});
