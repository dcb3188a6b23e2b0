/*
 * Checks the order in which surfaces are called, using attached elements whose callbacks write
 * into a shared list. Plain invalidations are laid out in a microtask, so those tests await a
 * resolved promise before they look; a host change settles synchronously and needs no wait.
 */
import { afterEach, expect, test, vi } from 'vitest';
import {
  commitEditorLayout,
  getEditorLayoutSnapshot,
  registerEditorLayoutParticipant,
  type EditorLayoutParticipant,
  type EditorLayoutRegistration,
} from './editor-layout.ts';

const registrations: EditorLayoutRegistration[] = [];
afterEach(() => {
  // Taking everything out with splice leaves the list empty for the next test.
  for (const registration of registrations.splice(0)) registration.dispose();
  document.body.replaceChildren();
});

/** Registers a surface that notes its calls, each with its name. */
function addSurface(name: string, calls: string[], own: Partial<EditorLayoutParticipant> = {}) {
  const element = document.body.appendChild(document.createElement('div'));
  const registration = registerEditorLayoutParticipant(element, {
    prepare: () => void calls.push(`${name} prepare`),
    // push returns the new length, so this is true each time and the surface goes on to write and
    // commit.
    read: (reasons) => calls.push(`${name} read ${[...reasons].join('+')}`) > 0,
    write: () => void calls.push(`${name} write`),
    commit: () => void calls.push(`${name} commit`),
    ...own,
  });
  registrations.push(registration);
  return { element, registration };
}

test('all surfaces measure before one publishes, once for all reasons of a task', async () => {
  const calls: string[] = [];
  const a = addSurface('a', calls);
  const b = addSurface('b', calls);
  a.registration.invalidate('content');
  a.registration.invalidate('typography');
  b.registration.invalidate('geometry');
  await Promise.resolve();
  expect(calls).toEqual([
    'a read content+typography',
    'b read geometry',
    'a write',
    'b write',
    'a commit',
    'b commit',
  ]);
});

test('a host change settles before it returns, and nested ones settle together', () => {
  const calls: string[] = [];
  const { element } = addSurface('a', calls);
  expect(() =>
    commitEditorLayout(document.body, () => {
      // The outer call has already prepared this surface, so the inner one does not prepare it
      // again. The later throw still lets the outer call settle the layout.
      commitEditorLayout(element, () => calls.push('change'));
      throw new Error('broken');
    }),
  ).toThrow('broken');
  expect(calls).toEqual(['a prepare', 'change', 'a read host', 'a write', 'a commit']);
});

test('a surface that fails or never settles drops out alone', async () => {
  const calls: string[] = [];
  const onError = vi.fn();
  const restless = addSurface('restless', [], {
    // Invalidating from commit makes the surface pending again after each pass, until the passes
    // run out.
    commit: () => restless.registration.invalidate('geometry'),
    onError,
  });
  const broken = addSurface('broken', [], {
    read: () => {
      throw new Error('no size');
    },
    onError,
  });
  const steady = addSurface('steady', calls);
  for (const { registration } of [restless, broken, steady]) registration.invalidate('content');
  await Promise.resolve();
  // The broken surface fails in the first pass, the restless one only after the third, although it
  // was registered earlier.
  expect(onError.mock.calls.map(([, phase]) => phase as string)).toEqual(['read', 'convergence']);
  // One read, one write and one commit: the second and third pass hold only the restless surface.
  expect(calls).toHaveLength(3);
  restless.registration.invalidate('content');
  steady.registration.invalidate('content');
  await Promise.resolve();
  expect(calls).toHaveLength(6);
  // The second round took a single pass, so the maximum is still the 3 of the first round.
  expect(getEditorLayoutSnapshot(document)).toMatchObject({ failures: 2, maxPasses: 3, pending: 0 });
});
