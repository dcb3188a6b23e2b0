/*
 * Runs the updates hook in a small title bar and checks, for a table of statuses, which button
 * appears and whether a click reaches the desktop. The desktop is a stub whose change event is
 * fired by hand.
 */
import { Fragment, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { expect, test, vi } from 'vitest';
import type { UpdateState } from '#shared/updates/update-state.ts';
import type { DesktopWith } from '#shared/has-service.ts';
import { render } from '#ui/fixtures/render.tsx';
import type { WindowContext } from '../window/window-feature.ts';
import { useUpdates } from './use-updates.tsx';

function TitleBar(context: Pick<WindowContext, 'desktop'>): ReactNode {
  const { titlebarActions = [] } = useUpdates(context as WindowContext) ?? {};
  return titlebarActions.map(({ id, button }) => <Fragment key={id}>{button}</Fragment>);
}

// Status, whether updates are downloaded automatically, and the label of the button, where null
// means no button at all.
test.each<[UpdateState['status'], boolean, string | null]>([
  ['not-available', true, null],
  ['available', true, null], // it comes by itself
  ['available', false, 'Download'],
  ['downloading', false, null],
  ['downloaded', true, 'Restart'],
  ['blocked', true, 'Restart'],
  ['installing', true, 'Restarting…'],
  ['error', true, null],
])('an update that is “%s”, by itself: %s, shows %j', (status, automatic, label) => {
  const state = { status, availableVersion: '1.5.0', automaticallyDownloadUpdates: automatic } as UpdateState;
  // Does nothing until the hook subscribes and the stub puts the hook's listener here.
  let tell: (state: UpdateState) => void = () => {};
  const updateNow = vi.fn(async () => state);
  const desktop: Partial<DesktopWith<'updates'>> = {
    services: ['updates'],
    // Never settles, so the state can come only from the event.
    getUpdateState: () => new Promise(() => {}),
    onUpdateStateChanged(listener) {
      tell = listener;
      return () => {};
    },
    updateNow,
  };
  render(<TitleBar desktop={desktop as DesktopWith<'updates'>} />);
  // Renders the new state at once; otherwise the query below could still find the old page.
  flushSync(() => tell(state));
  const button = document.querySelector('button');
  expect(button?.textContent ?? null).toBe(label);
  button?.click();
  // With the click itself, the request could not leave the page.
  expect(updateNow.mock.calls).toEqual(label === null || status === 'installing' ? [] : [[]]);
});
