import { readFileSync } from 'node:fs';
import path from 'node:path';
import type { MessageBox, Off, Size } from '../port.ts';
import type { BlankWindow, BrowserEngine } from './browser-engine.ts';
import type { Controller } from './controller.ts';
import { evaluate } from './devtools-connection.ts';
import { iconScript } from './window-icon.ts';
import { findMiddle } from './window-place.ts';

interface BoxSetup {
  readonly applicationFolder: string;
  /** That of the other windows. */
  readonly icon: string | undefined;
  readonly dark: boolean;
  /** The box stands over this window, which takes no input until the user has answered. */
  readonly owner: BlankWindow | null;
}

const GUARD_MS = 250;

/**
 * A small window of our own: it needs no other program, follows the theme and takes any number of buttons.
 * Completes with the chosen button, and with null when the browser has died before the user chose.
 */
export async function showMessageBox(
  { controller, openWindow }: BrowserEngine,
  box: MessageBox,
  { applicationFolder, icon, dark, owner }: BoxSetup,
): Promise<number | null> {
  const script = readFileSync(path.join(applicationFolder, 'out/page/message-box.js'), 'utf8');
  const { session, windowId, close } = await openWindow();
  const answer = Promise.withResolvers<number | null>();
  session.on('Runtime.bindingCalled', ({ payload }) => answer.resolve(Number(payload)));
  const dismiss = () => answer.resolve(session.connection.browser.closed ? null : box.cancel);
  session.on('closed', dismiss);
  const endGuard = owner && guardOwner(controller, owner, windowId, dismiss);
  try {
    await session.send('Runtime.addBinding', { name: 'choose' });
    const setup = JSON.stringify({ ...box, dark });
    await evaluate(session, `((marrovekBox) => {\n${script}\n})(${setup})`);
    if (icon !== undefined) await evaluate(session, iconScript(icon));
    const size = await evaluate<Size>(
      session,
      `(({ offsetWidth: width, offsetHeight: height }) => ({ width, height }))(document.querySelector('main'))`,
    );
    const place = await findMiddle(controller, size, owner?.windowId);
    await controller.call('windows.update', windowId, { ...place, ...size });
    await controller.call('windows.update', windowId, { state: 'normal', focused: true });
    return await answer.promise;
  } finally {
    endGuard?.();
    await close();
  }
}

/** No call keeps one window above another: whoever turns to the owner gets the box again. */
function guardOwner(controller: Controller, owner: BlankWindow, boxId: number, onClosed: () => void): Off {
  const takeInput = (take: boolean) => {
    owner.session.send('Input.setIgnoreInputEvents', { ignore: !take }).catch(() => {}); // it may have closed
  };
  async function look(): Promise<void> {
    const { focused } = await controller.call<{ focused: boolean }>('windows.get', owner.windowId);
    if (focused) await controller.call('windows.update', boxId, { focused: true });
  }
  takeInput(false);
  const timer = setInterval(() => {
    look().catch(() => {}); // either window may have closed
  }, GUARD_MS);
  const endWatch = owner.session.on('closed', onClosed);
  return () => {
    clearInterval(timer);
    endWatch();
    takeInput(true);
  };
}
