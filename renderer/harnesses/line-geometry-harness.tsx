/*
 * Types one character into the empty middle line of a Markdown document and deletes it again, once
 * per text scale, and checks that the line's height and the next line's position return to what
 * they were. The run opens the document from the explorer, finds the CodeMirror view behind the
 * DOM and hands it to `writeAndErase` for each scale. One view serves all scales, so each round
 * must leave the text as it found it. A deviation throws, and `useHarnessRun` turns that into the
 * published error.
 */
import { EditorView } from '@codemirror/view';
import { useState, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import {
  DEFAULT_TYPOGRAPHY_PREFERENCES,
  withTypographyScale,
} from '#ui/appearance/typography/typography-preferences.ts';
import { TYPOGRAPHY_SCALES, type TypographyScale } from '#ui/appearance/typography/typography-scales.ts';
import { waitForAnimationFrames, waitForSelector } from './document-surface-probe.ts';
import { FixtureWorkspace } from './fixture-workspace.tsx';
import { HarnessScreen } from './harness-screen.tsx';
import { useHarnessRun } from './use-harness-run.ts';

const NAME = 'line-geometry.md';
const TEXT = 'before\n\nafter';
const FILES = new Map([[NAME, TEXT]]);
/**
 * A difference of exactly 0.25 still passes, since the check uses `>`: 24 against 24.25 is
 * accepted, 24 against 24.5 throws.
 */
const TOLERANCE_PX = 0.25;

interface LineGeometry {
  readonly height: number;
  /** Where the next line begins. */
  readonly followingTop: number;
}

/** Whether a line that was written in and emptied again leaves the others where they were, in each size of the text. */
export function MarkdownLineGeometrySmokeHarness(): ReactNode {
  const [scale, setScale] = useState<TypographyScale>('medium');
  useHarnessRun('MARKDOWN_LINE_GEOMETRY', async (isGone) => {
    (await waitForSelector(`[data-explorer-path="${NAME}"]`, 600, isGone)).click();
    const content = await waitForSelector('.markdown-codemirror-editor .cm-content', 600, isGone);
    const view = EditorView.findFromDOM(content)!;
    if (view.state.doc.toString() !== TEXT) {
      throw new Error('Markdown line-geometry smoke started with unexpected source content.');
    }
    const scenarios = [];
    for (const next of TYPOGRAPHY_SCALES) {
      // Without the synchronous commit, the first measurement of a round could still see the
      // previous scale.
      flushSync(() => setScale(next));
      scenarios.push({ scale: next, ...(await writeAndErase(view)) });
    }
    return { ok: true, presentation: readPresentation(view), scenarios };
  });
  return (
    <HarnessScreen typography={withTypographyScale(DEFAULT_TYPOGRAPHY_PREFERENCES, scale)}>
      <FixtureWorkspace
        id="markdown-line-geometry-smoke"
        type="markdown"
        files={FILES}
        explorerWidth={220}
        size={[900, 620]}
      />
    </HarnessScreen>
  );
}

async function writeAndErase(view: EditorView) {
  // Lines count from 1, so this is the empty one. It begins at offset 7, after the six letters of
  // `before` and the newline; the `x` then occupies 7 to 8, the range deleted below.
  const { from } = view.state.doc.line(2);
  const measure = async (): Promise<LineGeometry> => {
    view.requestMeasure();
    await waitForAnimationFrames(2);
    const lines = view.contentDOM.querySelectorAll('.cm-line');
    if (lines.length !== 3) throw new Error(`Expected 3 Markdown source lines, received ${lines.length}.`);
    const [first, second, third] = [...lines].map((line) => line.getBoundingClientRect());
    // Taken relative to the first line, so a shift of the whole content cancels out.
    return { height: second!.height, followingTop: third!.top - first!.top };
  };
  const empty = await measure();
  view.dispatch({ changes: { from, insert: 'x' } });
  const filled = await measure();
  view.dispatch({ changes: { from, to: from + 1 } });
  const restored = await measure();
  // `filled` is reported but not compared; a line that is taller while it holds text doesn't fail
  // the run.
  for (const name of ['height', 'followingTop'] as const) {
    if (Math.abs(restored[name] - empty[name]) > TOLERANCE_PX) {
      const received = `received ${restored[name]}`;
      throw new Error(`restored ${name}: expected ${empty[name]} ± ${TOLERANCE_PX}, ${received}.`);
    }
  }
  return { empty, filled, restored };
}

function readPresentation({ scrollDOM, contentDOM }: EditorView) {
  const { fontFamily, lineHeight } = getComputedStyle(scrollDOM);
  // Tests the whole computed font list, so `monospace` as a mere last fallback throws too.
  if (/monospace/i.test(fontFamily)) {
    throw new Error(`Markdown presentation fell back to a monospace font: ${fontFamily}`);
  }
  const { paddingBlockStart } = getComputedStyle(contentDOM);
  const { paddingInlineStart } = getComputedStyle(contentDOM.querySelector('.cm-line')!);
  return {
    scrollerFontFamily: fontFamily,
    scrollerLineHeight: Number.parseFloat(lineHeight),
    contentPaddingBlockStart: Number.parseFloat(paddingBlockStart),
    linePaddingInlineStart: Number.parseFloat(paddingInlineStart),
  };
}
