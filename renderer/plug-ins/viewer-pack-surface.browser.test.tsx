/*
 * Plays one pack's view through from the press to its end, with a fake port in place of the main
 * process. The fake notes which sessions begin and end, and keeps the listeners so that the test
 * can send events itself. The steps build on each other: `begun` grows from one session to four,
 * and later steps pick theirs by index.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import type { ViewerPackContribution } from '#shared/plug-ins/viewer-pack-records.ts';
import type { ViewerPackSessionState } from '#shared/plug-ins/viewer-pack-bridge.ts';
import { render } from '#ui/fixtures/render.tsx';
import '#ui/kit/styles/index.css';
import { ViewerServicesBoundary } from '#ui/viewers/viewer-services.tsx';
import { beginPackSessionAhead } from './pack-sessions.ts';
import { DesktopViewerPackSurface } from './viewer-pack-surface.tsx';
import type { ViewerPackPort } from './viewer-packs.ts';

test('a view begins with the press on its document, follows its place, makes its pane the active one, says why it has ended, and can be tried again', async () => {
  const begun: string[] = [];
  const ended: string[] = [];
  const placed = vi.fn<() => void>();
  const pressed = vi.fn<() => void>();
  // Replaced by whichever listener registered last, so an event reaches the newest session's
  // listener. Unsubscribing does nothing in this fake.
  let tell = (_event: { sessionId: string; state: ViewerPackSessionState }): void => {};
  let press = (_event: { sessionId: string }): void => {};
  const packs = {
    activate: async ({ sessionId }: { sessionId: string }) => void begun.push(sessionId),
    destroySession: ({ sessionId }: { sessionId: string }) => void ended.push(sessionId),
    setBounds: placed,
    reloadSession: () => {},
    onSessionState: (listener: typeof tell) => {
      tell = listener;
      return () => {};
    },
    onSessionPressed: (listener: typeof press) => {
      press = listener;
      return () => {};
    },
  } as unknown as ViewerPackPort;
  const contribution = { pluginId: 'fonts', label: 'Fonts' } as ViewerPackContribution;
  // Has to name the same pack, folder and path as the surface below, since a session begun ahead
  // is taken over only for an equal document.
  beginPackSessionAhead(packs, { pluginId: 'fonts', rootPath: '/garden', relativePath: 'a.woff2' });
  expect(begun).toHaveLength(1); // pressed, and opened a moment later
  const draw = render(null);
  const storage = { listChildren: async () => [] };
  // The notice takes room above the surface and so moves it; a higher revision stands for a
  // changed file.
  const show = (notice: string | null, revision = 1) =>
    draw(
      <section onPointerUp={pressed} style={{ display: 'flex', flexDirection: 'column', height: 400 }}>
        {notice}
        <ViewerServicesBoundary dataPort={storage} revision={revision}>
          <DesktopViewerPackSurface
            packs={packs}
            contribution={contribution}
            document={{ path: 'a.woff2', name: 'a.woff2', type: 'file' }}
            rootPath="/garden"
            relativePath="a.woff2"
            openExternalFile={undefined}
          />
        </ViewerServicesBoundary>
      </section>,
    );
  show(null);
  // A session that was begun ahead gets its real place through `setBounds`, whereas a new one
  // would get it with `activate`. One call thus shows that the first session was taken over.
  await vi.waitFor(() => expect(placed).toHaveBeenCalledOnce());
  show('A notice above the document');
  await vi.waitFor(() => expect(placed).toHaveBeenCalledTimes(2));
  // The surface answers with a `pointerup` that bubbles up to the section, where `pressed` counts
  // it.
  press({ sessionId: begun[0]! });
  expect(pressed).toHaveBeenCalledOnce();

  // Meant for another session, so it must leave this one untouched; the next event carries the
  // right ID.
  tell({ sessionId: 'another', state: { status: 'error', message: 'Not here' } });
  tell({ sessionId: begun[0]!, state: { status: 'error', code: 'PAGE_HANGS', message: 'hangs' } });
  await expect.element(page.getByText(/Fonts.*didn’t answer/)).toBeVisible();
  // A failure alone does not end the session. Trying again mounts a new view, and the cleanup of
  // the old one ends it.
  expect(ended).toEqual([]);
  await page.getByRole('button', { name: 'Try again' }).click();
  await vi.waitFor(() => expect(begun).toHaveLength(2));
  expect(ended).toEqual([begun[0]]);
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();

  tell({ sessionId: begun[1]!, state: { status: 'error', code: 'ENOENT', message: 'gone' } });
  await expect.element(page.getByRole('alert')).toBeVisible();
  // After a failure a new revision starts a third session without a press on the button.
  show(null, 2); // the document is back
  await vi.waitFor(() => expect(begun).toHaveLength(3));

  // The fourth session, at index 3, is for a document that is not opened, so its timer of one
  // second ends it.
  beginPackSessionAhead(packs, { pluginId: 'fonts', rootPath: '/garden', relativePath: 'b.woff2' });
  await vi.waitFor(() => expect(ended).toContain(begun[3])); // nobody has opened it
});
