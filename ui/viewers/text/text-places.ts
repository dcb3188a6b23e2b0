import type { Extension, TransactionSpec } from '@codemirror/state';
import { EditorView, ViewPlugin } from '@codemirror/view';
import { createKeptEntries } from '../../core/kept-entries.ts';

/** Where somebody was in a text, for the next start of the application. */
interface TextPlace {
  /** Begins the uppermost line, whose letters lie so many pixels below the upper edge. */
  readonly top: number;
  readonly offset: number;
  readonly caret: number;
}

const places = createKeptEntries<TextPlace>('marrovek.text-places', 200);
/** Somebody may write for minutes without a pause before the machine stops. */
const KEEP_MS = 500;

/** The step that leads there. */
export function recallTextPlace(resource: string, textLength: number): TransactionSpec | null {
  const place = places.get(resource);
  if (!place || ![place.top, place.offset, place.caret].every(Number.isFinite)) return null;
  const clamp = (position: number) => Math.max(0, Math.min(position, textLength));
  return {
    effects: EditorView.scrollIntoView(clamp(place.top), { y: 'start', yMargin: place.offset }),
    selection: { anchor: clamp(place.caret) },
  };
}

/** The document may move meanwhile. */
export function rememberTextPlace(document: { readonly path: string }): Extension {
  return ViewPlugin.define(
    (view) => {
      let timer: ReturnType<typeof setTimeout> | undefined;
      const write = (): void => {
        clearTimeout(timer);
        if (timer !== undefined && view.dom.isConnected) places.keep(document.path, readPlace(view));
        timer = undefined;
      };
      addEventListener('pagehide', write); // the window closes
      return {
        noteMove() {
          timer ??= setTimeout(write, KEEP_MS);
        },
        update({ selectionSet, docChanged }) {
          if (selectionSet || docChanged) this.noteMove();
        },
        destroy() {
          removeEventListener('pagehide', write);
          write();
        },
      };
    },
    {
      eventObservers: {
        scroll() {
          this.noteMove();
        },
      },
    },
  );
}

function readPlace(view: EditorView): TextPlace {
  const edge = view.scrollDOM.getBoundingClientRect().top - view.documentTop;
  const line = view.lineBlockAtHeight(edge);
  // Scrolling there goes by the letters, which begin a little below the upper edge of their line.
  const letters = view.coordsAtPos(line.from);
  const offset = letters ? letters.top - view.scrollDOM.getBoundingClientRect().top : line.top - edge;
  return { top: line.from, offset, caret: view.state.selection.main.head };
}
