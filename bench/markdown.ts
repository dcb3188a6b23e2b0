/*
 * Compares the markdown editor with a bare one, each in its own page of the same browser, and then
 * looks at a save in the application itself. The times come from functions in the pages; the code
 * here makes the texts, asks both editors in turn and reduces the answers to a median or a high
 * percentile. A text is opened before keys are typed into it. The save is measured after the
 * editors are done, so the two do not compete for the machine.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { chromium, type Page } from 'playwright';
import { findBrowser } from '#runtime/chromium/find-browser.ts';
import { buildPage } from './parts/built-page.ts';
import { median, type Figure } from './parts/figure.ts';
import { openProjectWindow } from './parts/project-window.ts';

/**
 * One signature for both actions, so that `takeInTurns` can pick either of them by its name.
 */
type Act = (editor: 'ours' | 'bare', text: string) => number;

declare global {
  /** What the page of `fixtures/markdown-editors.tsx` can do. */
  var markdownEditors: { open: Act; type: Act; countRedrawnLines(): number };
}

/**
 * `measureSave` clicks on the words “One item” to place the cursor, so they have to stay in this
 * block.
 */
const BLOCK = `## A heading

A paragraph with **bold** words, *others* and a [link](notes.md) to somewhere.

- One item
- [ ] Something to do

\`\`\`js
const answer = 42;
\`\`\`

`;
const OPENINGS = 9;
const KEYS = 100;
/** The browser compiles what runs often. */
const WARM_UPS = 20;
const MOST_TIMES = 3;
/**
 * About 16.7 ms. For a key this becomes the tighter bound once the bare editor needs more than 5.6
 * ms: three times 6 is already 18.
 */
const FRAME_MS = 1000 / 60;
/** What has been typed last is saved by then. */
const SAVED_MS = 2500;

const PROSE = 'A paragraph with **bold** words, *others* and a [link](notes.md) to somewhere.\n\n'.repeat(60);
const CODE = '```js\nconst answer = 42;\n```\n\n';
const TABLE = '| Name | Size |\n| --- | --- |\n| One | 1 |\n| Two | 2 |\n\n';
/** 1 MB with 200 blocks of code and 50 tables. */
const BLOCKS = `${(PROSE + CODE).repeat(4)}${TABLE}`.repeat(50);
const MOST_TIMES_WITH_BLOCKS = 1.3;

/**
 * Repeats whole blocks and rounds up, so the text is never shorter than asked for and no block of
 * code is left open at its end.
 */
const makeText = (kilobytes: number) => BLOCK.repeat(Math.ceil((kilobytes * 1000) / BLOCK.length));

/** What it costs to see markdown as it reads, beside an editor that only knows the language. */
export async function measure(): Promise<readonly Figure[]> {
  const browser = await chromium.launch({ executablePath: findBrowser() });
  try {
    const html = await buildPage('ui/fixtures/markdown-editors.tsx');
    const openPage = async () => {
      const page = await browser.newPage();
      await page.setContent(html);
      // The script is a module and may run later than the content is set, so its functions have to
      // be waited for.
      await page.waitForFunction(() => 'markdownEditors' in globalThis);
      return page;
    };
    // In one page chance decides for which of the two the browser compiles the parser that both use.
    const pages = { ours: await openPage(), bare: await openPage() };
    return [...(await measureEditors(pages)), await measureSave()];
  } finally {
    await browser.close();
  }
}

type Pages = Readonly<Record<'ours' | 'bare', Page>>;

async function measureEditors(pages: Pages): Promise<readonly Figure[]> {
  const openings = await takeInTurns(pages, makeText(100), OPENINGS, 'open');
  const keys = await takeInTurns(pages, makeText(1000), KEYS, 'type');
  const between = await takeInTurns(pages, BLOCKS, KEYS, 'type');
  // A count and not a time, asked of our editor alone: equal numbers for 10 kB and 1 MB mean that
  // what a key draws anew does not grow with the text.
  const [few = 0, many = 0] = await pages.ours.evaluate(
    (texts) =>
      texts.map((text) => {
        markdownEditors.open('ours', text);
        return markdownEditors.countRedrawnLines();
      }),
    [makeText(10), makeText(1000)],
  );
  const bare = 'with the language alone';
  const [key, bareKey] = [slowest(keys.ours), slowest(keys.bare)];
  const [blocks, bareBlocks] = [median(between.ours), median(between.bare)];
  const [opening, bareOpening] = [median(openings.ours), median(openings.bare)];
  return [
    {
      name: 'A key in 1 MB of markdown, 95 of 100',
      unit: 'ms',
      value: key,
      limit: { value: bareKey, of: bare },
      wanted: {
        text: `at most ${MOST_TIMES} times that, and within a frame`,
        reached: key <= MOST_TIMES * bareKey && key <= FRAME_MS,
      },
    },
    {
      name: 'A key in 1 MB with 200 blocks of code and 50 tables',
      unit: 'ms',
      value: blocks,
      limit: { value: bareBlocks, of: bare },
      wanted: {
        text: `at most ${MOST_TIMES_WITH_BLOCKS} times that`,
        reached: blocks <= MOST_TIMES_WITH_BLOCKS * bareBlocks,
      },
    },
    {
      name: 'Lines with links that a key draws anew in 1 MB',
      unit: 'lines',
      value: many,
      limit: { value: few, of: 'in 10 kB' },
      wanted: { text: 'the same', reached: many === few },
    },
    {
      name: '100 kB of markdown, until all of it is drawn',
      unit: 'ms',
      value: opening,
      limit: { value: bareOpening, of: bare },
      wanted: { text: `at most ${MOST_TIMES} times that`, reached: opening <= MOST_TIMES * bareOpening },
    },
  ];
}

/** So that a busy moment of the machine meets both editors. */
async function takeInTurns(pages: Pages, text: string, rounds: number, what: 'open' | 'type') {
  const times = { ours: [] as number[], bare: [] as number[] };
  // Answers the number that the page's function returns, so the way to the browser and back is not
  // in it.
  const act = (kind: keyof Pages, name: typeof what, content: string) =>
    pages[kind].evaluate(([editor, action, given]) => markdownEditors[action](editor, given), [
      kind,
      name,
      content,
    ] as const);
  // Typing needs a text that is already open; for `open` this is one more warm-up.
  await act('ours', 'open', text);
  await act('bare', 'open', text);
  // Rounds below zero only warm up: counting from -20, 120 rounds of keys run and 100 are kept.
  for (let round = -WARM_UPS; round < rounds; round += 1) {
    for (const kind of ['ours', 'bare'] as const) {
      const time = await act(kind, what, what === 'open' ? text : '');
      if (round >= 0) times[kind].push(time);
    }
  }
  return times;
}

/**
 * With 100 times the index is 95, so 95 of them come before it in order and four after it. `times`
 * must not be empty.
 */
function slowest(times: readonly number[]): number {
  return times.toSorted((one, other) => one - other)[Math.floor(times.length * 0.95)]!;
}

/** In the application: what changes on the screen between the last letter and the end of its save. */
async function measureSave(): Promise<Figure> {
  const window = await openProjectWindow({ 'long.md': makeText(100) });
  try {
    const { page } = window;
    await page.locator('[data-explorer-path$="/long.md"]').click();
    const text = page.locator('.is-committed[data-surface-key$="/long.md"] .cm-content');
    await text.getByText('One item').first().click();
    await page.keyboard.type('abc');
    // Gives the drawing of the three letters time to end, so that it does not count for the save.
    await delay(100);
    const changed = await text.evaluate(async (content, wait) => {
      // A set, because one node may turn up in several records and shall count once.
      const lines = new Set<Node>();
      const observer = new MutationObserver((records) => {
        for (const { target, addedNodes } of records)
          for (const node of [target, ...addedNodes]) lines.add(node);
      });
      // Changes of attributes alone are not observed and do not count.
      observer.observe(content, { childList: true, characterData: true, subtree: true });
      await new Promise((resolve) => void setTimeout(resolve, wait));
      observer.disconnect();
      return lines.size;
    }, SAVED_MS);
    return {
      name: 'Lines drawn anew for a save',
      unit: 'lines',
      value: changed,
      limit: { value: 0, of: 'nothing to do' },
      wanted: { text: 'the same', reached: changed === 0 },
    };
  } finally {
    await window.end();
  }
}
