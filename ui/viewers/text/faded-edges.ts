import { ViewPlugin, type EditorView, type ViewUpdate } from '@codemirror/view';

/**
 * Long lines fade out where the scroll bars begin, which are seen only under the pointer: a letter that is cut in half
 * beside an empty strip looks like a mistake.
 */
export const fadedEdges = ViewPlugin.fromClass(
  class {
    constructor(view: EditorView) {
      this.measure(view);
    }

    update({ geometryChanged, view }: ViewUpdate): void {
      if (geometryChanged) this.measure(view);
    }

    measure(view: EditorView): void {
      view.requestMeasure({
        key: this,
        read: ({ scrollDOM }) => ({
          right: scrollDOM.offsetWidth - scrollDOM.clientWidth,
          bottom: scrollDOM.offsetHeight - scrollDOM.clientHeight,
        }),
        write({ right, bottom }, { dom }) {
          dom.style.setProperty('--bar-at-right', `${right}px`);
          dom.style.setProperty('--bar-at-bottom', `${bottom}px`);
        },
      });
    }
  },
);
