/*
 * Opens two long documents in turn by clicking them in the explorer and returns the summary that
 * the page's performance tracker has gathered. The tracker is reset after the warm-up openings, so
 * the summary covers the later ones. Options add two loads: building a link index while the
 * openings run, and opening a very long table once the summary has been taken. Their results are
 * `null` when switched off.
 */
import { useState, type ReactNode } from 'react';
import { getRendererPerformanceTracker } from '#ui/core/performance/renderer-performance.ts';
import { MarkdownLinkIndexCoordinator } from '#ui/viewers/markdown/links/link-index-coordinator.ts';
import { waitForCommittedDocumentElement, waitForSelector } from './document-surface-probe.ts';
import { FixtureWorkspace } from './fixture-workspace.tsx';
import { isSwitchedOn, readCount } from './harness-options.ts';
import { HarnessScreen } from './harness-screen.tsx';
import { useHarnessRun } from './use-harness-run.ts';

const OPENED = ['performance-a.md', 'performance-b.md'] as const;
const OVERSIZED = 'performance-oversized-table.md';
const DOCUMENTS = 30;
const LINES = 2_000;
const TABLE_ROWS = 5_000;
/** These only warm up. */
const FIRST_OPENS = 4;

/** How long it takes until a chosen document can be read, as the page's own tracker sees it. */
export function RendererPerformanceSmokeHarness(): ReactNode {
  // The lazy initialiser keeps one map for the life of the component; otherwise every render would
  // build the texts again.
  const [files] = useState(makeFiles);
  useHarnessRun('RENDERER_PERFORMANCE', async () => {
    const tracker = getRendererPerformanceTracker();
    const links = isSwitchedOn('rendererPerformanceLinkIndex') ? indexLinks(files) : null;
    const firstOpens = isSwitchedOn('rendererPerformanceCold') ? 0 : FIRST_OPENS;
    const opens = firstOpens + readCount('rendererPerformanceSamples', 30);
    for (let index = 0; index < opens; index += 1) {
      // With 30 samples there are 34 openings: 0 to 3 warm up, and the reset comes just before
      // number 4. A cold run resets at 0, before anything has been opened here.
      if (index === firstOpens) tracker.reset();
      // Alternates between the two names, so each click goes to a document other than the one
      // before it.
      await open(OPENED[index % 2]!);
    }
    // Has to come before the table is opened, or that opening could enter the numbers.
    const summary = tracker.getSummary();
    return {
      ...summary,
      linkedDocuments: (await links)?.backlinks.length ?? null,
      renderedTableRows: isSwitchedOn('rendererPerformanceOversizedBlocks')
        ? await countRenderedTableRows()
        : null,
    };
  });
  return (
    <HarnessScreen>
      <FixtureWorkspace
        id="renderer-performance-smoke"
        type="markdown"
        files={files}
        explorerWidth={320}
        size={[1280, 800]}
      />
    </HarnessScreen>
  );
}

function makeFiles(): ReadonlyMap<string, string> {
  // 30 - 2 - 1 gives 27 names, `document-3.md` to `document-29.md`. The links in `writeMarkdown`
  // use `3 + (line % 27)`, the same range, so they have a target; change the two together.
  const rest = Array.from(
    { length: DOCUMENTS - OPENED.length - 1 },
    (_, index) => `document-${index + 3}.md`,
  );
  const texts = [...OPENED, ...rest].map((name) => [name, writeMarkdown()] as const);
  return new Map([...texts, [OVERSIZED, writeTable()]]);
}

function writeMarkdown(): string {
  const lines = Array.from({ length: LINES }, (_, line) => {
    if (line % 100 === 0) return `# Heading ${line}`;
    if (line % 43 === 0) return `| row ${line} | **value** |`;
    return `Paragraph ${line} with **bold**, _emphasis_, and [link](document-${3 + (line % 27)}.md).`;
  });
  return lines.join('\n');
}

function writeTable(): string {
  const rows = Array.from({ length: TABLE_ROWS }, (_, row) => `| row ${row} | ${row} |`);
  return ['| Name | Value |', '| --- | ---: |', ...rows].join('\n');
}

async function open(name: string): Promise<HTMLElement> {
  (await waitForSelector(`[data-explorer-path="${name}"]`)).click();
  return waitForCommittedDocumentElement(name, '.markdown-codemirror-editor .cm-line, .cm-md-block');
}

/** Beside the openings, which must not wait for it. */
async function indexLinks(files: ReadonlyMap<string, string>) {
  const documents = [...files.keys()].map((path) => ({ path, name: path }));
  const coordinator = new MarkdownLinkIndexCoordinator();
  const { promise } = coordinator.buildFromReader(documents, [...files.keys()], async (path) => ({
    path,
    name: path,
    content: files.get(path) ?? null,
  }));
  // Cancels after success and failure alike, and still passes on the result or the error.
  return promise.finally(() => coordinator.cancel());
}

/** Of a table that is much longer than the window. */
async function countRenderedTableRows(): Promise<number> {
  await open(OVERSIZED);
  const cell = await waitForCommittedDocumentElement(OVERSIZED, 'td');
  // Counts the body rows present in the DOM, to be set against the 5000 in the source; the header
  // row is left out.
  return cell.closest('table')!.querySelectorAll('tbody tr').length;
}
