import { EditorView } from '@codemirror/view';

/**
 * A right click puts the caret where its menu shall paste, unless it means what is selected. The browser does so, too, but
 * tells the editor only when the menu has the focus, and in the space below a text it takes the beginning.
 */
export const menuPlace = EditorView.domEventObservers({
  contextmenu(event, view) {
    if (event.button !== 2 || !getSelection()?.isCollapsed) return;
    view.dispatch({ selection: { anchor: view.posAtCoords(event, false) }, userEvent: 'select.pointer' });
  },
});
