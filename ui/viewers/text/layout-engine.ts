import type { EditorView } from '@codemirror/view';

/** The release of the text component whose way of measuring was checked. */
const LAYOUT_ENGINE_CONTRACT = { id: 'text-view-layout', package: '@codemirror/view', version: '6.44.3' };

const MAX_CALLS = 5;

export interface TextViewLayoutEngine {
  /** Completes all measurements that are due, so that the position's place on the screen is final. */
  flush(position: number): void;
}

export function createTextViewLayoutEngine(view: EditorView): TextViewLayoutEngine {
  let hasMeasured = false;
  const request = { key: {}, read: () => void (hasMeasured = true) };
  return {
    flush(position) {
      hasMeasured = false;
      // One call gives up where many lines are far higher or lower than estimated.
      for (let call = 0; call < MAX_CALLS; call += 1) {
        view.requestMeasure(request);
        view.coordsAtPos(Math.min(position, view.state.doc.length), 1); // it measures before it answers
        if (hasMeasured) return;
      }
      const { id, package: name, version } = LAYOUT_ENGINE_CONTRACT;
      throw new Error(
        `${id}: ${name} no longer measures at once, as ${version} did. Review the layout engine.`,
      );
    },
  };
}
