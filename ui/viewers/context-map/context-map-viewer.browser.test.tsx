/*
 * Drives the whole viewer in a real browser against a disk that is a single string. The open
 * helper builds a data port over that string, opens the map's document, stores the wanted layout
 * and renders the viewer. Edits come back through the port's persist function, so the tests act
 * with mouse, wheel or keyboard and then wait for the string or the cards to change. Opening the
 * same disk object twice stands for closing the map and coming back to it.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { DataNode } from '../../core/data-node.ts';
import type { DataPort } from '../../core/data-port.ts';
import { DocumentSessionBoundary } from '../../documents/editing/document-session-boundary.tsx';
import { OpenDocumentBoundary } from '../../documents/open-document-context.tsx';
import { openText } from '../../fixtures/open-text.ts';
import { render } from '../../fixtures/render.tsx';
import '../../kit/styles/index.css';
import type { PresetViewerRenderContext } from '../viewer-contract.ts';
import { ViewerServicesBoundary } from '../viewer-services.tsx';
import ContextMapViewer from './context-map-viewer.tsx';

const NOTES = ['Plans/one.md', 'Plans/two.md', 'Photos/three.md', 'say "four".md', 'five.md'];
const MAP = 'Overview.contextmap';
/**
 * Counted up for each opening, so that every port has a storage identity of its own and shares
 * nothing but the disk.
 */
let storages = 0;

beforeAll(() => page.viewport(1280, 900));

/** What a window holds of one map. Every call opens it in another window. */
async function open(disk: { text: string }, layout: string) {
  const port: DataPort = {
    listChildren: async () => [],
    async listFolders(folders) {
      // Derives the direct children from the flat list of notes. For Plans the prefix is "Plans/"
      // and leaves one.md and two.md; for the root the prefix is empty, and the set reduces the
      // two paths under Plans to one folder.
      return folders.map((folder) => {
        const prefix = folder === '' ? '' : `${folder}/`;
        const paths = NOTES.filter((path) => path.startsWith(prefix));
        const names = new Set(paths.map((path) => path.slice(prefix.length).split('/')[0]!));
        const entries = [...names].map((name): DataNode => ({
          id: prefix + name,
          name,
          path: prefix + name,
          type: name.endsWith('.md') ? 'markdown' : 'folder',
        }));
        return { entries, moreFollow: false };
      });
    },
    // Every note links to the same two, so there are lines to draw whichever folder is open.
    readTexts: async (paths) => paths.map(() => '[[one]] [[five]]'),
    // The text serves as its own version, so two equal texts are the same version.
    readFile: async (path) => ({ path, name: path, type: 'text', content: disk.text, version: disk.text }),
    documentPersistence: {
      kind: 'local-fs',
      storageIdentity: `maps ${(storages += 1)}`,
      async persist({ content, baseVersion }) {
        const version = disk.text;
        // A save based on an older text is refused and gets the current one back, as a real disk
        // would do after a change from outside.
        if (version !== baseVersion) return { ok: false, kind: 'conflict', content: version, version };
        disk.text = content;
        return { ok: true, version: content };
      },
    },
  };
  const { document: opened, models } = await openText(port, MAP);
  // Has to happen before rendering, since the surface would otherwise start in its radial layout.
  models.writeViewState('context-map:layout', layout);
  const context = {
    document: { path: MAP, name: MAP, type: 'context-map' },
    content: disk.text,
    canEdit: true,
    fileIconTheme: 'default',
  } as PresetViewerRenderContext;
  // The fixed size gives the canvas room to lay out and pan in. Drawing with false unmounts the
  // viewer but leaves the box.
  const draw = (isShown: boolean) => (
    <div style={{ display: 'grid', width: 1200, height: 700 }}>
      {isShown && (
        <OpenDocumentBoundary document={opened}>
          <ViewerServicesBoundary dataPort={port} revision={0}>
            <DocumentSessionBoundary document={opened} saveMode="auto">
              <ContextMapViewer {...context} />
            </DocumentSessionBoundary>
          </ViewerServicesBoundary>
        </OpenDocumentBoundary>
      )}
    </div>
  );
  const redraw = render(draw(true));
  return { close: () => redraw(draw(false)) };
}

/**
 * The match is exact, and the titles of folders hold invisible direction marks around the name, so
 * the strings in the tests carry them too.
 */
const card = (name: string) => page.getByTitle(name, { exact: true });
const placeOf = (name: string) => {
  const { x, y } = card(name).element().getBoundingClientRect();
  return [x, y];
};
/**
 * Grabs the card 50 pixels right and 30 down from its corner and lets go x and y further on. The
 * target is the canvas, so the grip is first converted to canvas coordinates: with the canvas at
 * 0, 0 and a card at 300, 200 the grip is 350, 230, and a drag by 60, -90 ends at 410, 140.
 */
const dragBy = async (name: string, x: number, y: number): Promise<void> => {
  await expect.element(card(name)).toBeVisible();
  const source = card(name);
  const target = source.element().closest('.folder-relationship-canvas')!;
  const [from, to] = [source.element(), target].map((element) => element.getBoundingClientRect());
  const at = { x: from!.x - to!.x + 50, y: from!.y - to!.y + 30 };
  await userEvent.dragAndDrop(source, target, {
    sourcePosition: { x: 50, y: 30 },
    targetPosition: { x: at.x + x, y: at.y + y },
    steps: 8,
  });
};
/**
 * Indented by two spaces and closed with a line break, because the reset test compares this text
 * with the written file character for character. Extra fields go into the layout.
 */
const emptyMap = (rest = {}) =>
  `${JSON.stringify({ version: 1, scope: '.', layout: { expanded: [], offsets: {}, ...rest } }, null, 2)}\n`;

test('what somebody drags lies there when the map is opened again, and undo takes it back', async () => {
  // The zoom field means nothing to the viewer and has to survive all the edits below.
  const disk = { text: emptyMap({ zoom: 2 }) };
  const first = await open(disk, 'canvas');
  await dragBy('say "four".md', 60, -90);
  // Waits for the save, so that the second drag starts from a settled map.
  await vi.waitFor(() => expect(JSON.parse(disk.text).layout.offsets).toHaveProperty('say "four".md'));
  await dragBy('Open ⁨Photos⁩', -40, 50);
  await vi.waitFor(() => expect(JSON.parse(disk.text).layout.offsets).toHaveProperty('Photos'));
  expect(JSON.parse(disk.text).layout).toMatchObject({ expanded: [], zoom: 2 }); // the drop was no click

  await userEvent.click(card('Open ⁨Plans⁩'));
  await expect.element(card('two.md')).toBeVisible();
  await vi.waitFor(() => expect(JSON.parse(disk.text).layout.expanded).toEqual(['Plans']));
  const names = ['say "four".md', 'Open ⁨Photos⁩', 'five.md', 'two.md'];
  // Measured from one.md and not from the window, because the view may be panned differently when
  // the map is opened again.
  const distances = () =>
    names.map((name) => placeOf(name).map((place, axis) => place - placeOf('one.md')[axis]!));
  const isGliding = () => document.querySelector('[data-node-path][style*="transform"]') !== null;
  // Cards carry a transform while they move to their new places, and measuring before that ends
  // would record positions in between.
  await vi.waitFor(() => expect(isGliding()).toBe(false));
  const before = distances();
  first.close();

  const second = await open(disk, 'canvas');
  await expect.element(card('two.md')).toBeVisible();
  // A precision of 0 digits allows less than half a pixel of difference.
  expect(distances().flat()).toEqual(before.flat().map((distance) => expect.closeTo(distance, 0)));
  const stored = disk.text;
  await dragBy('five.md', 30, 30);
  // Without this wait the check after the undo could pass before the drag was ever saved.
  await vi.waitFor(() => expect(disk.text).not.toBe(stored));
  await userEvent.keyboard('{Control>}z{/Control}');
  await vi.waitFor(() => expect(disk.text).toBe(stored));
  second.close();
});

test('a map with a missing comma stays as it is until somebody resets it', async () => {
  // The replacement relies on the exact spacing of the formatted text.
  const broken = emptyMap().replace('"scope": ".",', '"scope": "."');
  const disk = { text: broken };
  await open(disk, 'canvas');
  await dragBy('five.md', 40, -60);
  await userEvent.click(card('Open ⁨Plans⁩'));
  await expect.element(card('two.md')).toBeVisible();
  // The folder has opened on screen by now, so the toggle did work, yet the file must not have
  // been touched.
  expect(disk.text).toBe(broken);
  await userEvent.click(page.getByRole('button', { name: 'Reset' }));
  await vi.waitFor(() => expect(disk.text).toBe(emptyMap()));
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
  // Nothing is clicked first: the reset moves the focus from its vanishing button to the viewer's
  // shell, which is what lets the shortcut arrive.
  await userEvent.keyboard('{Control>}z{/Control}');
  await vi.waitFor(() => expect(disk.text).toBe(broken));
});

test('the keyboard reaches folders outside the view, and opens them', async () => {
  const disk = { text: emptyMap() };
  await open(disk, 'layered');
  await expect.element(card('Open ⁨Plans⁩')).toBeVisible();
  const canvas = document.querySelector('.folder-relationship-canvas')!;
  // Sideways motion makes this a pan and not a zoom, and it carries the cards 2000.5 pixels to the
  // left.
  canvas.dispatchEvent(
    new WheelEvent('wheel', { deltaX: 2000.5, deltaY: 0.5, cancelable: true, bubbles: true }),
  );
  await vi.waitFor(() => expect(placeOf('Open ⁨Plans⁩')[0]).toBeLessThan(-500));
  (canvas as HTMLElement).focus();
  await userEvent.keyboard('{Tab}{Tab}{Enter}');
  // The title changes from Open to Close, but the focus has to stay on the same card.
  await expect.element(card('Close ⁨Plans⁩')).toHaveFocus();
  await vi.waitFor(() => expect(placeOf('Close ⁨Plans⁩')[0]).toBeGreaterThan(0));
  // A browser scrolls a focused element into view by itself. The canvas must bring the card back
  // by moving its own viewport instead, or the two offsets would add up.
  expect(canvas.scrollLeft).toBe(0);
  await vi.waitFor(() => expect(JSON.parse(disk.text).layout.expanded).toEqual(['Plans']));
});

test.each(['layered', 'canvas'])(
  'what lies in a folder at the edge is seen when that opens: %s',
  async (layout) => {
    await open({ text: emptyMap() }, layout);
    const folder = card('Open ⁨Plans⁩');
    await expect.element(folder).toBeVisible();
    const canvas = document.querySelector('.folder-relationship-canvas')!;
    const { right, bottom } = canvas.getBoundingClientRect();
    const [x = 0, y = 0] = placeOf('Open ⁨Plans⁩');
    // A pan moves against its delta, so the card ends 60.5 pixels from the right and bottom edges:
    // with the edge at 1200 and the card at 300, deltaX is -839.5 and the card lands at 1139.5.
    const move = { deltaX: x - right + 60.5, deltaY: y - bottom + 60.5 };
    canvas.dispatchEvent(new WheelEvent('wheel', { ...move, cancelable: true, bubbles: true }));
    await vi.waitFor(() => expect(placeOf('Open ⁨Plans⁩')[0]).toBeGreaterThan(right - 100));
    await folder.click();
    // Retried until the opened cards have settled. Only their left and top sides are compared with
    // the edges.
    await vi.waitFor(() => {
      const places = ['one.md', 'two.md'].map(placeOf);
      expect(Math.max(...places.map(([left = 0]) => left))).toBeLessThan(right);
      expect(Math.max(...places.map(([, top = 0]) => top))).toBeLessThan(bottom);
    });
  },
);
