import { MapMode } from '@codemirror/state';
import { ViewPlugin, type ViewUpdate } from '@codemirror/view';

/**
 * Where in the document the cell begins in which somebody writes. When others change the table, this tells which cell it
 * is afterwards; null when it has gone.
 */
export const tableCaretPlace = ViewPlugin.define(() => ({
  position: null as number | null,
  update({ docChanged, changes }: ViewUpdate) {
    if (!docChanged || this.position === null) return;
    this.position = changes.mapPos(this.position, 1, MapMode.TrackDel);
  },
}));
