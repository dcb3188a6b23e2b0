/*
 * Gives the code in the currently revealed fence its syntax colours. After a view update the
 * plugin compares the language and text of that fence with what it last painted, and hands new
 * text to the asynchronous highlighter. The result comes back as an effect, which the field stores
 * as decorations. Until then the field moves the old colours along with the edits, so the plugin
 * and the field have to be installed together.
 */
import { syntaxTree } from '@codemirror/language';
import { StateEffect, StateField, type EditorState } from '@codemirror/state';
import { Decoration, EditorView, ViewPlugin, type DecorationSet } from '@codemirror/view';
import { readCodeFence, type CodeFence } from '../../blocks/code/code-fence.ts';
import { getMarkdownReveal } from '../../live-preview/reveal-state.ts';
import { closestNode, isFencedCode } from '../../syntax/closest-node.ts';
import { highlightMarkdownCode, type MarkdownCodeHighlightSegment } from './highlight-code.ts';

/*
 * Code that somebody types between its fences is seen as source until they leave it. It has its colours all the same.
 */

const colour = StateEffect.define<DecorationSet>();

const colours = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  update(before, { changes, effects, state }) {
    const latest = effects.findLast((effect) => effect.is(colour));
    // These positions need no mapping, since they were worked out on the state just before the
    // dispatch.
    if (latest) return latest.value;
    // What stood between fences may be a text by now.
    return getMarkdownReveal(state).block ? before.map(changes) : Decoration.none;
  },
  provide: (field) => EditorView.decorations.from(field),
});

const painter = ViewPlugin.define((view) => {
  let painted: string | null = null;
  let current = new AbortController();

  async function paint(code: string, language: string, signal: AbortSignal): Promise<void> {
    const segments = await highlightMarkdownCode(code, language, signal);
    // The fence is read again because an edit before it may have moved it during the wait.
    // Segments fit only the same text.
    const fence = signal.aborted ? null : findOpenFence(view.state);
    if (signal.aborted || fence?.code !== code) return;
    view.dispatch({ effects: colour.of(segments ? place(segments, fence) : Decoration.none) });
  }

  function update(): void {
    const fence = findOpenFence(view.state);
    // Null once no fence is open: that aborts pending work, and the same fence is painted anew
    // when it opens again. The update that follows the dispatch finds an equal value and stops
    // here.
    const next = fence && `${fence.language}\n${fence.code}`;
    if (next === painted) return;
    painted = next;
    current.abort();
    current = new AbortController();
    if (fence) {
      paint(fence.code, fence.language, current.signal).catch((error: unknown) =>
        console.warn(`Unable to highlight ${fence.language}:`, error),
      );
    }
  }

  return { update, destroy: () => current.abort() };
});

function findOpenFence(state: EditorState): CodeFence | null {
  const { block } = getMarkdownReveal(state);
  const node = block && closestNode(syntaxTree(state).resolveInner(block.from, 1), isFencedCode);
  return node && readCodeFence(node, state.doc);
}

function place(segments: readonly MarkdownCodeHighlightSegment[], { lines }: CodeFence): DecorationSet {
  const marks = [];
  let line = 0;
  let position = lines[0]?.from ?? 0;
  for (const { className, text } of segments) {
    for (const [index, part] of text.split('\n').entries()) {
      // Code offsets are not document offsets, so each break continues where the fence says its
      // next line starts. With lines at 10 and 14, "a\nb" is marked at 10 to 11 and 14 to 15.
      if (index > 0) position = lines[(line += 1)]!.from;
      const to = position + part.length;
      // CodeMirror throws on an empty mark, and a blank line would make one.
      if (className !== null && part !== '')
        marks.push(Decoration.mark({ class: className }).range(position, to));
      position = to;
    }
  }
  return Decoration.set(marks);
}

export const typedCodeColours = [colours, painter];
