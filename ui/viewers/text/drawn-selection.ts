import type { Extension } from '@codemirror/state';
import { drawSelection, EditorView, ViewPlugin } from '@codemirror/view';
import { createBlinking } from '../../kit/blinking.ts';

/** Cursors and selections that look alike everywhere. */
export const drawnSelection: Extension = [
  drawSelection({ cursorBlinkRate: 0 }),
  EditorView.theme({
    // Shown and hidden as a picture of its own, it has nothing else painted anew.
    '.cm-cursorLayer': { willChange: 'opacity' },
    // Nobody sees the browser's own cursor, but each time that it blinks costs a frame. Fields in the text keep theirs.
    '.cm-content': { caretAnimation: 'manual', '& :focus': { caretAnimation: 'auto' } },
  }),
  ViewPlugin.define((view) => {
    const blinking = createBlinking((isShown) => {
      const layer = view.scrollDOM.querySelector<HTMLElement>('.cm-cursorLayer');
      if (layer) layer.style.opacity = isShown ? '' : '0';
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
