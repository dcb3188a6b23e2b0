/*
 * Takes pictures that are dropped on the editor, hands them to the host's storage and writes an
 * image link for each where they were dropped. Storing takes time, so the place is kept in a set
 * and moved along with every change of the text until the files are stored. The set also tells
 * whether the editor still exists: it is emptied when the plugin is destroyed, and a place that is
 * no longer in it gets no text.
 */
import { Prec } from '@codemirror/state';
import { ViewPlugin, type EditorView, type ViewUpdate } from '@codemirror/view';
import { getDataResourceName } from '../../../core/data-resource-path.ts';
import { markdownDocumentPathFacet, markdownPictureImportFacet } from '../contract/host-context.ts';

const PICTURE = /^image\/(?:png|jpeg|gif|webp)$/;

/** Where pictures go that are still being stored. */
interface Place {
  position: number;
}

const droppedPictures = ViewPlugin.fromClass(
  class {
    readonly #places = new Set<Place>();

    update({ changes }: ViewUpdate): void {
      // With 1, text that comes exactly at the place goes before it: three letters typed at 5 move
      // the place from 5 to 8.
      for (const place of this.#places) place.position = changes.mapPos(place.position, 1);
    }

    destroy(): void {
      this.#places.clear();
    }

    async insert(view: EditorView, files: readonly File[], place: Place): Promise<void> {
      const storage = view.state.facet(markdownPictureImportFacet)!;
      const document = view.state.facet(markdownDocumentPathFacet);
      // This has to come before the await, or changes made while the files are being stored would
      // not move the place.
      this.#places.add(place);
      try {
        // The paths keep the order of the files. If one file fails, no link is written for any of
        // them.
        const images = await Promise.all(files.map((file) => storage.importImage(document, file)));
        if (!this.#places.has(place)) return; // the editor has gone
        const text = images.map(({ path }) => `![](${getDataResourceName(path)})`).join('\n\n');
        view.dispatch({
          changes: { from: place.position, insert: text },
          selection: { anchor: place.position + text.length },
          userEvent: 'input.drop',
        });
        view.focus();
      } catch (error) {
        console.warn('Unable to store a picture:', error);
      } finally {
        this.#places.delete(place);
      }
    }
  },
  {
    eventHandlers: {
      // Without this the browser takes no files.
      dragover(event, view) {
        const { dataTransfer } = event;
        if (!dataTransfer || !canStore(view) || !Array.from(dataTransfer.items).some(isPicture)) return false;
        dataTransfer.dropEffect = 'copy';
        return true;
      },
      drop({ dataTransfer, clientX, clientY }, view) {
        const pictures = Array.from(dataTransfer?.files ?? []).filter(isPicture);
        if (!canStore(view) || pictures.length === 0) return false;
        // With false the nearest position is given, even beside the text, and not null.
        const position = view.posAtCoords({ x: clientX, y: clientY }, false);
        void this.insert(view, pictures, { position });
        return true;
      },
    },
  },
);

/**
 * Pictures that are dropped from outside are stored beside the document, which then shows them. All other files the text
 * refuses.
 */
export const markdownDroppedPictures = Prec.high(droppedPictures);

function canStore({ state }: EditorView): boolean {
  return !state.readOnly && state.facet(markdownPictureImportFacet) !== null;
}

function isPicture({ type }: File | DataTransferItem): boolean {
  return PICTURE.test(type);
}
