import type { ChildView, Rect } from '../port.ts';
import type { BrowserEngine } from './browser-engine.ts';
import type { BrowserPage } from './browser-page.ts';
import type { BrowserWindow } from './browser-window.ts';
import { findTab } from './controller.ts';
import { PAGE_HOST } from './page-server.ts';

/** A page without a window of its own. Where it is when it first loads is where it stays. */
export interface OwnView {
  readonly view: ChildView;
  /** Finds the page its place: called before each load. */
  prepareLoad(address: string): Promise<void>;
  addTo(owner: BrowserWindow): void;
  remove(): void;
}

/** What the messages of a frame may cost within two seconds. Nobody answers them, so an honest one soon sends few. */
const MOST_MESSAGES = 200;
const MOST_READING_MS = 200;

/**
 * Runs in the world of the owner page's runtime scripts and gives the frame. It lies over everything, where the
 * page's own scripts and styles do not see it, and what it stores ends with it. One that floods the page with messages
 * goes at once: those that wait already would keep the page from taking keys for a minute.
 */
const ADD_FRAME = `(() => {
  const frame = document.createElement('iframe');
  frame.credentialless = true;
  frame.sandbox = 'allow-scripts allow-same-origin allow-forms';
  frame.style = 'position: fixed; border: 0; visibility: hidden';
  const cover = document.createElement('div');
  cover.style = 'position: fixed; z-index: 2147483647';
  cover.attachShadow({ mode: 'closed' }).append(frame);
  document.documentElement.append(cover);
  frame.end = () => {
    cover.remove();
    removeEventListener('message', hear, true);
  };
  let since = 0;
  let heard = 0;
  let spent = 0;
  addEventListener('message', hear, true);
  function hear(event) {
    let from = event.source;
    while (from && from !== frame.contentWindow && from !== from.parent) from = from.parent;
    if (from !== frame.contentWindow) return;
    event.stopImmediatePropagation();
    const now = performance.now();
    if (now - since > 2_000) [since, heard, spent] = [now, 0, 0];
    heard += 1;
    void event.data; // it is unpacked only now, which takes its time when it is large
    spent += performance.now() - now;
    if (heard > ${MOST_MESSAGES} || spent > ${MOST_READING_MS}) frame.end();
  }
  return frame;
})()`;

export function createChildView(page: BrowserPage, currentEngine: () => Promise<BrowserEngine>): OwnView {
  let owner: BrowserWindow | null = null;
  let area: Rect = { x: 0, y: 0, width: 0, height: 0 };
  let seen: Rect | null = null;
  let visible = false;
  let place: Promise<void> | null = null;
  let changeFrame = (_change: string): void => {};

  async function enterHidden(): Promise<void> {
    const { session, targetId, close } = await (await currentEngine()).openHidden();
    session.on('closed', page.end);
    await session.send('Emulation.setDeviceMetricsOverride', {
      width: 1280,
      height: 840,
      deviceScaleFactor: 1,
      mobile: false,
    });
    await page.enter({
      kind: 'page',
      session,
      frameId: targetId,
      area: () => ({ x: 0, y: 0 }),
      isVisible: () => false,
      close: () => void close(),
    });
  }

  async function enterFrame({ page: below, window }: BrowserWindow): Promise<void> {
    const { session, contextId } = below.context();
    const { result } = await session.send('Runtime.evaluate', { expression: ADD_FRAME, contextId });
    const objectId = result.objectId ?? '';
    const { node } = await session.send('DOM.describeNode', { objectId });
    const frameId = node.frameId ?? '';
    below.views.set(frameId, page);
    changeFrame = (change) => {
      const functionDeclaration = `function () { ${change} }`;
      session.send('Runtime.callFunctionOn', { objectId, functionDeclaration }).catch(() => {}); // the page has gone
    };
    const offs = [
      below.page.on('navigating', ({ sameDocument }) => sameDocument || page.end()),
      below.page.on('crashed', page.end),
      below.page.on('destroyed', page.end),
      session.on('Page.frameDetached', ({ frameId: detached, reason }) => {
        if (detached !== frameId || reason !== 'remove') return;
        page.leave('disturbed the window'); // the page's own scripts do not reach it
        page.end();
      }),
      page.page.on('destroyed', () => {
        below.views.delete(frameId);
        changeFrame('this.end()');
        session.send('Runtime.releaseObject', { objectId }).catch(() => {}); // the page has gone
        for (const off of offs) off();
      }),
    ];
    await page.enter({
      kind: 'view over a page',
      session,
      frameId,
      area: () => area,
      isVisible: () => visible && window.state().visible && !window.state().minimized,
      close() {},
    });
    draw();
  }

  function draw(): void {
    const { x, y, width, height } = area;
    const style = { left: x, top: y, width, height };
    const part = seen ?? area;
    const edges = [
      part.y - y,
      x + width - part.x - part.width,
      y + height - part.y - part.height,
      part.x - x,
    ];
    const clip = edges.map((edge) => `${Math.max(0, edge)}px`).join(' ');
    const lengths = Object.entries(style).map(([name, value]) => `this.style.${name} = '${value}px';`);
    changeFrame(
      `${lengths.join(' ')} this.style.clipPath = 'inset(${clip})'; this.style.visibility = '${visible ? 'visible' : 'hidden'}'`,
    );
  }

  async function prepareLoad(address: string): Promise<void> {
    place ??= owner === null ? enterHidden() : enterFrame(owner);
    await place;
    if (owner !== null) await admitFraming(owner, address);
  }

  /** Sites may forbid to be shown in a frame, but for its user this is no frame. */
  async function admitFraming({ shell }: BrowserWindow, address: string): Promise<void> {
    const url = URL.parse(address);
    // The application's own pages have policies that must hold.
    if (!url || !/^https?:$/.test(url.protocol) || url.hostname === PAGE_HOST || shell === null) return;
    const { controller } = await currentEngine();
    const tab = await findTab(controller, shell.windowId);
    const id = page.page.id;
    const rule = {
      id,
      action: {
        type: 'modifyHeaders',
        responseHeaders: ['x-frame-options', 'content-security-policy'].map((header) => ({
          header,
          operation: 'remove',
        })),
      },
      condition: { resourceTypes: ['sub_frame'], requestDomains: [url.hostname], tabIds: [tab] },
    };
    await controller.call('declarativeNetRequest.updateSessionRules', {
      removeRuleIds: [id],
      addRules: [rule],
    });
    page.page.on('destroyed', () => {
      controller.call('declarativeNetRequest.updateSessionRules', { removeRuleIds: [id] }).catch(() => {});
    });
  }

  const view: ChildView = Object.freeze({
    page: page.page,
    place(next: Rect, nextSeen?: Rect) {
      area = { ...next };
      seen = nextSeen ? { ...nextSeen } : null;
      draw();
    },
    area: () => area,
    show(next: boolean) {
      visible = next;
      draw();
    },
  });
  return Object.freeze({
    view,
    prepareLoad,
    addTo: (next: BrowserWindow) => void (owner = next),
    remove() {
      owner = null;
      visible = false;
      draw();
    },
  });
}
