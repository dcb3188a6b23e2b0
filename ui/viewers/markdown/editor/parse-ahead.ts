import { forceParsing, syntaxTreeAvailable } from '@codemirror/language';
import { ViewPlugin } from '@codemirror/view';

const SLICE_MS = 15;

/**
 * Reads on to the end of the text while nothing else is to do. The editor by itself stops behind what is on the screen,
 * and a jump to a later place would show raw source first.
 */
export const parseAhead = ViewPlugin.define((view) => {
  let waiting: number | null = null;

  function schedule(): void {
    if (waiting !== null || syntaxTreeAvailable(view.state)) return;
    waiting = requestIdleCallback((deadline) => {
      waiting = null;
      forceParsing(view, view.state.doc.length, Math.max(1, Math.min(SLICE_MS, deadline.timeRemaining())));
      schedule();
    });
  }

  schedule();
  return {
    update: ({ docChanged }) => {
      if (docChanged) schedule();
    },
    destroy() {
      if (waiting !== null) cancelIdleCallback(waiting);
    },
  };
});
