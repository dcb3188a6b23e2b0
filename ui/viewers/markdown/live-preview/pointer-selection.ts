import { StateEffect, StateField, type EditorState } from '@codemirror/state';
import { ViewPlugin } from '@codemirror/view';

const pointerSelectionEffect = StateEffect.define<boolean>();

/** From pressing the mouse until after its release. Typing ends it, too. */
const pointerSelectionField = StateField.define<boolean>({
  create: () => false,
  update(isSelecting, { effects, docChanged }) {
    if (docChanged) return false;
    return effects.findLast((effect) => effect.is(pointerSelectionEffect))?.value ?? isSelecting;
  },
});

/** While it lasts, nothing may move: the editor is finding out what the mouse points at. */
export function isPointerSelecting(state: EditorState): boolean {
  return state.field(pointerSelectionField, false) ?? false;
}

const pointerSelectionPlugin = ViewPlugin.define(
  (view) => {
    const { ownerDocument } = view.dom;
    const listening = new AbortController();
    const { signal } = listening;
    let release: ReturnType<typeof setTimeout> | undefined;

    /** Later than every listener of the releasing event: the editor's own and those that open a link. */
    function finish(): void {
      if (release !== undefined || !isPointerSelecting(view.state)) return;
      release = setTimeout(() => {
        release = undefined;
        if (isPointerSelecting(view.state)) view.dispatch({ effects: pointerSelectionEffect.of(false) });
      });
    }

    ownerDocument.addEventListener('mouseup', finish, { capture: true, signal });
    ownerDocument.addEventListener('pointercancel', finish, { signal });
    ownerDocument.defaultView?.addEventListener('blur', finish, { signal });
    ownerDocument.addEventListener(
      'mousemove',
      ({ buttons }) => {
        if ((buttons & 1) === 0) finish();
      },
      { signal },
    );
    return {
      begin(event: MouseEvent) {
        if (event.button !== 0 || view.composing) return;
        clearTimeout(release);
        release = undefined;
        view.dispatch({ effects: pointerSelectionEffect.of(true) });
      },
      finish,
      destroy() {
        clearTimeout(release);
        listening.abort();
      },
    };
  },
  {
    eventObservers: {
      mousedown(event) {
        this.begin(event);
      },
      blur() {
        this.finish();
      },
      dragstart() {
        this.finish();
      },
      keydown() {
        this.finish();
      },
    },
  },
);

export const markdownPointerSelectionExtension = [pointerSelectionField, pointerSelectionPlugin];
