/*
 * Renders a transcript of oversized and malformed tool entries, then clicks through them and
 * checks the DOM against fixed limits. The fixture is built once and handed to the transcript; the
 * contract knows nothing of that data and reads only what the page shows. While it runs, uncaught
 * errors and long tasks are gathered beside it. Errors make the run fail, whereas long tasks are
 * only reported. The expected counts in the contract follow from the entries in the fixture, so
 * the two must change together.
 */
import { useState, type ReactNode } from 'react';
import {
  EMPTY_AGENT_DISPLAY,
  type AgentActivity,
  type AgentDisplay,
} from '#shared/agents/contract/display.ts';
import { observeLongTasks } from '#ui/core/performance/renderer-performance.ts';
import { Transcript } from '../agents/transcript/transcript.tsx';
import { waitForAnimationFrames, waitForSelector } from './document-surface-probe.ts';
import { collectErrors } from './collect-errors.ts';
import { HarnessScreen } from './harness-screen.tsx';
import { useHarnessRun } from './use-harness-run.ts';

const PASSES = 11;
const MAX_SEARCH_ROWS = 80;
/** Of what a detail shows of an output that is as long as it can be, with its button and its request. */
const MAX_DETAIL_LENGTH = 17_000;

/** Everything that agents do at its worst, in one group; one entry of it can't be drawn at all. */
export function AgentToolStabilitySmokeHarness(): ReactNode {
  // Passed as a function, so the large fixture is built for the first render only and the
  // transcript keeps getting the same object.
  const [display] = useState(createAgentToolStabilityFixture);
  useHarnessRun('AGENT_TOOL_STABILITY', async () => {
    const uncaught = collectErrors();
    const longTasks: number[] = [];
    // Where no observer can be had, the list simply stays empty and the run goes on.
    const observer = observeLongTasks(({ duration }) => longTasks.push(duration));
    const contract = await runAgentToolStabilityContract();
    observer?.disconnect();
    const uncaughtErrors = uncaught.stop();
    return { ...contract, passed: contract.passed && uncaughtErrors.length === 0, uncaughtErrors, longTasks };
  });
  return (
    <HarnessScreen className="agent-harness" mode="dark">
      <section className="agent-conversation" style={{ width: 760 }}>
        <Transcript display={display} agentName="Codex" />
      </section>
    </HarnessScreen>
  );
}

function createAgentToolStabilityFixture(): AgentDisplay {
  const repeat = (count: number, line: (index: number) => string) =>
    Array.from({ length: count }, (_, index) => line(index)).join('\n');
  // 200 fields of 4,096 characters make 819,200 in a single input.
  const fields = Array.from({ length: 200 }, (_, index) => [`field-${index}`, 'x'.repeat(4_096)] as const);
  const done = { status: 'completed', label: '', output: '', turnId: 'turn-smoke', itemId: null } as const;
  const edit = {
    path: 'src/fixture.ts',
    additions: 2,
    deletions: 1,
    blocks: [{ removed: 'old', added: 'new\nextra' }],
    text: '',
  };
  // Six entries, of which the fifth has null where a list of changes belongs. The contract expects
  // just that: six buttons on the rail, one of them disabled.
  const activities: readonly AgentActivity[] = [
    {
      ...done,
      id: 'many-lines',
      kind: 'command',
      command: 'generate-many-lines',
      output: repeat(12_000, (index) => `line-${index}`),
    },
    { ...done, id: 'long-line', kind: 'tool', tool: 'read', path: 'large.txt', output: 'x'.repeat(65_536) },
    {
      ...done,
      id: 'search',
      kind: 'tool',
      tool: 'grep',
      input: { pattern: 'match' },
      output: repeat(2_000, (index) => `src/file-${index}.ts:${index + 1}: match`),
    },
    {
      ...done,
      id: 'nested',
      kind: 'tool',
      tool: 'webfetch',
      input: { request: Object.fromEntries(fields) },
      output: 'request complete',
    },
    // No agent reports such a thing; another version of its protocol might.
    { ...done, id: 'crash', kind: 'tool', tool: 'odd', changes: null as never, output: 'ignored' },
    { ...done, id: 'file-change', kind: 'file-change', tool: 'edit', changes: [edit] },
  ];
  // An ordinary answer after the group. It shows that the transcript goes on past the broken
  // entry, and gives the group a following row to run into.
  const sentinel = {
    kind: 'assistant',
    id: 'assistant-sentinel',
    turnId: 'turn-smoke',
    itemId: null,
  } as const;
  const text = 'TOOL_STABILITY_SENTINEL';
  return { ...EMPTY_AGENT_DISPLAY, parts: [...activities, { ...sentinel, text, streaming: false }] };
}

/** Looks into each entry again and again: one at a time opens, and nothing grows over its neighbours. */
async function runAgentToolStabilityContract() {
  const log = await waitForSelector('.agent-transcript');
  await waitForSelector('.agent-tool-rail > button');
  await waitForAnimationFrames(2);
  const start = performance.now();
  // Taken before anything is opened, as the base from which sideways growth is measured.
  const width = log.scrollWidth;
  const seen = { details: 0, length: 0, searchRows: 0, overflow: 0, overlap: 0 };
  // Keeps the worst value seen, so a limit broken for a single click still counts at the end.
  const note = (name: keyof typeof seen, value: number) => void (seen[name] = Math.max(seen[name], value));
  for (let pass = 0; pass < PASSES; pass += 1) {
    // The list is fixed when a pass begins. Five usable buttons in 11 passes make 55 clicks, each
    // followed by a frame in which the page can update before it is read.
    for (const sign of document.querySelectorAll<HTMLElement>('.agent-tool-rail > button:enabled')) {
      sign.click();
      await waitForAnimationFrames(1);
      const details = [...log.querySelectorAll('.agent-activity-detail')];
      note('details', details.length);
      for (const detail of details) note('length', detail.textContent.length);
      note('searchRows', log.querySelectorAll('.agent-found > li').length);
      note('overflow', log.scrollWidth - width);
      note('overlap', measureRowOverlap());
    }
  }
  const fallbackCount = document.querySelectorAll('.agent-tool-rail > button:disabled').length;
  const toolGroupItems = document.querySelectorAll('.agent-tool-rail > button').length;
  const sentinelVisible = document.querySelector('.agent-transcript-row[data-kind="assistant"]') !== null;
  // Since maxima are compared, `details === 1` says two things: at some point a detail did open,
  // and never were two open at once. The single pixel allowed for overflow and overlap leaves room
  // for rounding.
  const passed =
    fallbackCount === 1 &&
    toolGroupItems === 6 &&
    sentinelVisible &&
    seen.details === 1 &&
    seen.length <= MAX_DETAIL_LENGTH &&
    seen.searchRows <= MAX_SEARCH_ROWS + 1 && // and how many more there are
    seen.overflow <= 1 &&
    seen.overlap <= 1;
  // The measurements are returned whether or not the run passed; `error` is added only on failure,
  // as spreading `false` adds nothing.
  return {
    passed,
    durationMs: performance.now() - start,
    fallbackCount,
    toolGroupItems,
    sentinelVisible,
    maxExpandedDetails: seen.details,
    maxPreviewChars: seen.length,
    maxSearchRows: seen.searchRows,
    documentOverflowPx: seen.overflow,
    maxFollowingRowOverlapPx: seen.overlap,
    ...(!passed && { error: 'Agent tool stability DOM contract failed.' }),
  };
}

/** How far a row reaches into the next one. */
function measureRowOverlap(): number {
  const rows = [...document.querySelectorAll('.agent-transcript-row')].map((row) =>
    row.getBoundingClientRect(),
  );
  // `slice(1)` shifts the index by one, so `rows[index]` is the row before `row`. If one ends at
  // 120 and the next starts at 117, the overlap is 3. Gaps come out negative and count as 0, as
  // does a transcript with fewer than two rows.
  return Math.max(0, ...rows.slice(1).map((row, index) => rows[index]!.bottom - row.top));
}
