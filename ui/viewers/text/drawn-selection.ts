import type { Extension } from '@codemirror/state';
import { drawSelection, ViewPlugin } from '@codemirror/view';
import { createBlinking } from '../../kit/blinking.ts';

/** Cursors and selections that look alike everywhere. */
export const drawnSelection: Extension = [
  drawSelection({ cursorBlinkRate: 0 }),
  ViewPlugin.define((view) => {
    const blinking = createBlinking((isShown) => {
      const layer = view.scrollDOM.querySelector<HTMLElement>('.cm-cursorLayer');
      if (layer) layer.style.visibility = isShown ? '' : 'hidden';
    });
    if (view.hasFocus) blinking.restart();
    return {
      update({ focusChanged, selectionSet, docChanged }) {
        if (!focusChanged && !selectionSet && !docChanged) return;
        if (view.hasFocus) blinking.restart();
        else blinking.stop();
      },
      destroy: blinking.stop,
    };
  }),
];
