import type { EditorSelection, Text } from '@codemirror/state';
import { ViewPlugin } from '@codemirror/view';

interface Press {
  readonly doc: Text;
  readonly selection: EditorSelection;
}

/**
 * Drags what was selected. When a hand moves fast, the browser tells only after the first movement that it drags, and by then
 * the editor selects anew from the place of the press: that would be moved instead.
 */
export const draggedSelection = ViewPlugin.define(() => ({ press: null as Press | null }), {
  eventHandlers: {
    mousedown(_, { state: { doc, selection } }) {
      this.press = { doc, selection };
    },
    dragstart({ target }, view) {
      const { press } = this;
      const isOther = target instanceof HTMLElement && target.draggable; // a link, a picture
      if (!press || isOther || press.selection.main.empty || press.doc !== view.state.doc) return;
      if (!press.selection.eq(view.state.selection)) view.dispatch({ selection: press.selection });
    },
  },
});
