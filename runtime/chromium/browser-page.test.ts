/*
 * Checks how `judge` presents a navigation whose frame is no longer known.
 */
import { expect, test } from 'vitest';
import type { Frame } from '../port.ts';
import { createBrowserPage, type PageWorld } from './browser-page.ts';
import { createDocumentLinks } from './document-links.ts';
import { createWebSessions } from './web-session.ts';

test('a frame that has gone meanwhile does not pass for the page itself', async () => {
  // Judging this request needs only links and sessions, so the rest of the world is left out.
  const world: Partial<PageWorld> = { links: createDocumentLinks(), sessions: createWebSessions([]) };
  const { page, judge } = createBrowserPage({ session: 'default' }, world as PageWorld);
  const asked: (Frame | null)[] = [];
  page.on('navigate', ({ frame }) => asked.push(frame.parent));
  const request = { url: 'https://example.org/', headers: {} };
  await judge({ frameId: 'gone', resourceType: 'Document', request } as Parameters<typeof judge>[0]);
  // The parent is the main frame, so the asking frame counts as one inside the page.
  expect(asked).toEqual([page.mainFrame]);
});
