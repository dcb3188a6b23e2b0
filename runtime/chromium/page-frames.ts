import type { Frame } from '../port.ts';
import type { DevToolsSession, Protocol } from './devtools-connection.ts';

/** The frames of one page, whichever processes of the browser they live in. */
export interface PageFrames {
  readonly main: Frame;
  /** The frame with the browser's id; null when it isn't one of this page. */
  find(id: string): Frame | null;
  /** The main frame, as the browser knows it from now on. */
  begin(rootId: string): void;
  /** Takes in what this session tells about its frames, before anybody who listens to it later hears of it. */
  follow(session: DevToolsSession): void;
  /** The documents are gone; the page may get others. */
  end(): void;
}

export interface OwnFrame extends Frame {
  address: string;
  gone: boolean;
}

/** A frame object stands for one document: the next one in the same place gets another object. */
export function createPageFrames(ownAddress: (address: string) => string): PageFrames {
  const frames = new Map<string, OwnFrame>();
  let rootId = '';
  let main = createFrame('about:blank', '', null);

  function enter(id: string, parentId: string | undefined, address: string, name: string): void {
    remove(id);
    const frame = createFrame(address, name, id === rootId ? null : (frames.get(parentId ?? '') ?? main));
    frames.set(id, frame);
    if (id === rootId) main = frame;
  }

  /** With everything inside it. */
  function remove(id: string): void {
    const frame = frames.get(id);
    if (!frame) return;
    frame.gone = true;
    frames.delete(id);
    for (const [innerId, inner] of frames) if (inner.parent === frame) remove(innerId);
  }

  function follow(session: DevToolsSession): void {
    session.on('Page.frameAttached', ({ frameId, parentFrameId }) => {
      if (!frames.has(frameId)) enter(frameId, parentFrameId, 'about:blank', '');
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      enter(frame.id, frame.parentId, addressOf(frame), frame.name ?? '');
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      const frame = frames.get(frameId);
      if (frame) frame.address = ownAddress(url);
    });
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      if (reason === 'remove') remove(frameId); // otherwise it goes on in another process
    });
  }

  function addressOf({ url, urlFragment = '' }: Protocol.Page.Frame): string {
    return ownAddress(url + urlFragment);
  }

  return Object.freeze({
    get main() {
      return main;
    },
    find: (id: string) => frames.get(id) ?? null,
    begin(id: string) {
      rootId = id;
      enter(id, undefined, 'about:blank', '');
    },
    follow,
    end() {
      for (const frame of frames.values()) frame.gone = true;
      frames.clear();
      main.gone = true;
    },
  });
}

export function createFrame(address: string, name: string, parent: Frame | null): OwnFrame {
  return { address, name, parent, gone: false };
}
