/*
 * Colours the lines of a diff in the background. An effect cuts them into hunks, has each side of
 * a hunk highlighted as one piece of code, and splits the result back into lines, collected in a
 * map keyed by the line objects. The map is stored together with the array it was made for, and
 * the hook returns an empty map while the two do not match.
 */
import { useEffect, useState } from 'react';
import type { GitDiffLine } from '#shared/git/workspace-git-history.ts';
import {
  highlightMarkdownCode,
  type MarkdownCodeHighlightSegment,
} from '#ui/viewers/markdown/features/code-block/highlight-code.ts';
import { resolveCodeLanguageKey } from '#ui/viewers/text/code-language-support.ts';

type HighlightedLines = ReadonlyMap<GitDiffLine, readonly MarkdownCodeHighlightSegment[]>;

const PLAIN: HighlightedLines = new Map();

/** The colours of the code, once they are known. Lines that are missing stay plain. */
export function useHighlightedLines(fileName: string, lines: readonly GitDiffLine[]): HighlightedLines {
  const [known, setKnown] = useState({ lines, highlighted: PLAIN });
  useEffect(() => {
    const language = resolveCodeLanguageKey(null, fileName);
    if (language === 'plaintext') return;
    const left = new AbortController();
    void (async () => {
      const highlighted = new Map<GitDiffLine, readonly MarkdownCodeHighlightSegment[]>();
      for (const hunk of splitIntoHunks(lines)) {
        // Both sides are whole pieces of code; a removed line between added ones would confuse the parser.
        for (const other of ['add', 'remove'] as const) {
          // Context lines are in both passes. The second pass leaves out the removed lines, so
          // where both give a result, context takes its colours from the new side.
          const side = hunk.filter(({ kind }) => kind !== other);
          const code = side.map(({ text }) => text).join('\n');
          const segments = await highlightMarkdownCode(code, language, left.signal);
          const split = segments && splitIntoLines(segments);
          // Works by position, so the split must yield one entry per line of the side. Without a
          // result the lines stay out of the map and are drawn plain.
          for (const [index, line] of side.entries()) if (split?.[index]) highlighted.set(line, split[index]);
        }
        // Stops the work between hunks, and keeps a result for lines no longer shown from being
        // stored.
        if (left.signal.aborted) return;
      }
      setKnown({ lines, highlighted });
    })();
    return () => left.abort();
  }, [fileName, lines]);
  // Compares the arrays by identity. A caller that builds a new one on each render would restart
  // the work each time.
  return known.lines === lines ? known.highlighted : PLAIN;
}

/**
 * The markers themselves are dropped, and the empty group before a leading marker is filtered out.
 */
function splitIntoHunks(lines: readonly GitDiffLine[]): readonly (readonly GitDiffLine[])[] {
  const hunks: GitDiffLine[][] = [[]];
  for (const line of lines) {
    if (line.kind === 'hunk') hunks.push([]);
    else hunks.at(-1)!.push(line);
  }
  return hunks.filter(({ length }) => length > 0);
}

function splitIntoLines(
  segments: readonly MarkdownCodeHighlightSegment[],
): readonly (readonly MarkdownCodeHighlightSegment[])[] {
  const lines: MarkdownCodeHighlightSegment[][] = [[]];
  for (const { className, text } of segments) {
    // A segment can span lines: "a\nb" puts "a" on the current line and "b" on a new one, with the
    // same class. A blank line stays as an empty list, which keeps the positions in step.
    for (const [index, part] of text.split('\n').entries()) {
      if (index > 0) lines.push([]);
      if (part) lines.at(-1)!.push({ className, text: part });
    }
  }
  return lines;
}
