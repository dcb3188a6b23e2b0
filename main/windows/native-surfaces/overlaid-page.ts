import { randomUUID } from 'node:crypto';
import type {
  AppWindow,
  DesktopRuntime,
  Page,
  PageOptions,
  SessionRules,
  WebSession,
} from '#runtime/port.ts';
import type { Failure } from '#shared/coded-error.ts';
import { waitAtMost } from '#shared/wait-at-most.ts';
import type { ViewPlace } from '#shared/windows/view-place.ts';
import type { NativeSurfaces } from './native-surfaces.ts';

export interface OverlaidPageSetup {
  readonly runtime: Pick<DesktopRuntime, 'session' | 'openView'>;
  readonly surfaces: Pick<NativeSurfaces, 'occlusion' | 'pointer'>;
}

interface OverlaidPageOptions extends Omit<PageOptions, 'session'> {
  /** What the page may load; it gets no other right. */
  readonly admits: SessionRules['request'];
  /** With what went wrong; null where somebody has asked for it, or the window shows another page. */
  readonly onEnded: (failure: Failure | null) => void;
  readonly onPress?: () => void;
}

/** A foreign page over the page of a window. */
export interface OverlaidPage {
  readonly page: Page;
  /** Nobody else's: what it stores ends with the page. */
  readonly session: WebSession;
  /** Completes when the page has loaded. It is seen from then on. */
  load(address: string): Promise<void>;
  place(place: ViewPlace): void;
  end(): void;
}

const LOAD_MS = 15_000;
const CRASHED: Failure = { code: 'PAGE_CRASHED', message: 'The page has crashed.' };
const DISTURBS: Failure = {
  code: 'PAGE_DISTURBS',
  message: 'The page has disturbed the rest of the window again and again.',
};
const HANGS: Failure = { code: 'PAGE_HANGS', message: 'The page doesn’t answer.' };

/** It lies where the page below says, makes room for menus and dialogs, and is silent while nobody sees it. */
export function createOverlaidPage(
  { runtime, surfaces }: OverlaidPageSetup,
  window: AppWindow,
  { admits, onEnded, onPress, ...options }: OverlaidPageOptions,
): OverlaidPage {
  const name = `overlaid-${randomUUID()}`;
  const session = runtime.session(name);
  session.rule({ permission: () => false, download: () => false, request: admits });
  const view = runtime.openView({ ...options, session: name });
  const { page } = view;
  let place: ViewPlace | null = null;
  let isLoaded = false;
  let isOccluded = false;
  let isEnded = false;

  function draw(): void {
    if (isEnded) return;
    const { visible, minimized } = window.state();
    // What nobody sees stays as it is, but begins with the size that it will have.
    if (place && (place.seen || !isLoaded)) view.place(place.area, place.seen ?? place.area);
    const isShown = isLoaded && !isOccluded && place?.seen != null;
    view.show(isShown);
    page.mute(!isShown || !visible || minimized);
  }

  function end(failure: Failure | null): void {
    if (isEnded) return;
    isEnded = true;
    for (const off of offs) off();
    if (!window.closed) window.removeView(view);
    page.close();
    session.end();
    onEnded(failure);
  }

  window.addView(view);
  const offs = [
    page.on('crashed', ({ reason }) => end(reason === 'disturbed the window' ? DISTURBS : CRASHED)),
    page.on('unresponsive', () => end(HANGS)),
    page.on('destroyed', () => end(null)),
    ...(['hidden', 'shown', 'minimized', 'restored'] as const).map((change) => window.on(change, draw)),
    surfaces.occlusion.register({
      ownerWebContentsId: window.page.id,
      setOccluded(occluded) {
        isOccluded = occluded;
        draw();
      },
    }),
    surfaces.pointer.register({
      ownerWebContentsId: window.page.id,
      ownerWebContents: window.page,
      ownerWindow: window,
      surfaceView: view,
      ...(onPress && { onPointerDown: onPress }),
    }),
  ];

  return Object.freeze({
    page,
    session,
    async load(address: string) {
      await waitAtMost(page.load(address), LOAD_MS, HANGS.message, HANGS.code);
      isLoaded = true;
      draw();
    },
    place(next: ViewPlace) {
      place = next;
      draw();
    },
    end: () => end(null),
  });
}
