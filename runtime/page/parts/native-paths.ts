import { RUNTIME_CHANNELS } from '../../socket-messages.ts';
import type { DocumentSocket } from './document-socket.ts';

/**
 * The page asks for a file's path at once, but only the browser knows it, and not at once. So the page hears of
 * a drop or a choice a little later, when the paths are known.
 * Only inputs inside the document are seen; files that arrive in another way have no path.
 */
export function learnNativePaths(
  socket: DocumentSocket,
  offer: (filesOf: (batch: number) => readonly File[]) => void,
): (file: File) => string {
  const paths = new WeakMap<File, string>();
  const batches = new Map<number, readonly File[]>();
  let lastBatch = 0;
  let lastEvent = Promise.resolve();
  offer((batch) => batches.get(batch) ?? []);

  async function learn(files: readonly File[]): Promise<void> {
    const unknown = files.filter((file) => !paths.has(file));
    if (unknown.length === 0) return;
    const batch = ++lastBatch;
    batches.set(batch, unknown);
    try {
      const found = await socket.request(RUNTIME_CHANNELS.nativePaths, batch);
      for (const [index, file] of unknown.entries())
        paths.set(file, (found as readonly string[])[index] ?? '');
    } catch (error) {
      console.error('The paths of the files are not known:', error);
    } finally {
      batches.delete(batch);
    }
  }

  /** Keeps an event from the page until the paths are known; the page then gets a copy. */
  function delay(event: Event, files: readonly File[], copy: Event): void {
    event.stopImmediatePropagation();
    lastEvent = deliver(copy, event.composedPath()[0] ?? document, files, lastEvent);
  }
  async function deliver(copy: Event, target: EventTarget, files: readonly File[], earlier: Promise<void>) {
    await earlier;
    await learn(files);
    target.dispatchEvent(copy);
  }

  addEventListener(
    'drop',
    (event) => {
      const files = [...(event.dataTransfer?.files ?? [])];
      if (!event.isTrusted || files.length === 0 || isFileInput(event.composedPath()[0])) return;
      event.preventDefault(); // the browser would show the file in place of the page
      delay(event, files, copyOfDrop(event, files));
    },
    true,
  );
  for (const type of ['input', 'change']) {
    addEventListener(
      type,
      (event) => {
        const input = event.composedPath()[0];
        if (event.isTrusted && isFileInput(input))
          delay(event, [...(input.files ?? [])], new Event(type, event));
      },
      true,
    );
  }

  return (file) => paths.get(file) ?? '';
}

function isFileInput(target: EventTarget | undefined): target is HTMLInputElement {
  return target instanceof HTMLInputElement && target.type === 'file';
}

/** What the first event carried cannot be read after it has ended. */
function copyOfDrop(event: DragEvent, files: readonly File[]): DragEvent {
  const dataTransfer = new DataTransfer();
  for (const file of files) dataTransfer.items.add(file);
  for (const type of event.dataTransfer?.types ?? []) {
    if (type !== 'Files') dataTransfer.setData(type, event.dataTransfer?.getData(type) ?? '');
  }
  const { bubbles, cancelable, composed, view, detail, screenX, screenY, clientX, clientY } = event;
  const { ctrlKey, shiftKey, altKey, metaKey, button, buttons } = event;
  const place = { view, detail, screenX, screenY, clientX, clientY };
  const pressed = { ctrlKey, shiftKey, altKey, metaKey, button, buttons };
  return new DragEvent(event.type, { bubbles, cancelable, composed, ...place, ...pressed, dataTransfer });
}
