/*
 * Checks that the address bar never loses what somebody types when the window changes its path or
 * an earlier navigation answers late. The tests rerender the bar with another `path` to stand for
 * a new document, and hold the promises of `onNavigate` open to decide when an answer arrives.
 */
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from '#ui/fixtures/render.tsx';
import { DesktopShellLocationBar } from './location-bar.tsx';

test('what is being typed as an address stays when the window shows another document meanwhile', async () => {
  const visited: string[] = [];
  // Stays pending until the test resolves it, so the first navigation is still under way when the
  // next address is typed.
  const arrival = Promise.withResolvers<boolean>();
  const goTo = (typed: string) => {
    visited.push(typed);
    return arrival.promise;
  };
  const bar = (path: string) => <DesktopShellLocationBar path={path} onNavigate={goTo} />;
  const redraw = render(bar('/garden'));
  const address = page.getByRole('textbox', { name: 'Address' });
  await address.fill('/kitchen');
  redraw(bar('/garden/plan.txt')); // the first document has been opened
  await userEvent.keyboard('/menu{Enter}');
  // The rerender came between the two halves of the address, and neither half was lost.
  expect(visited).toEqual(['/kitchen/menu']);
  redraw(bar('/kitchen/menu'));
  await expect.element(address).toHaveValue('/kitchen/menu');

  // Newer typing starts before the first navigation answers; that answer must not put
  // `/kitchen/menu` back.
  await address.fill('/shed');
  arrival.resolve(true);
  await arrival.promise;
  await userEvent.keyboard('/tools{Enter}');
  expect(visited.at(-1)).toBe('/shed/tools');
});

test('what is typed over a marked address replaces it, although the window shows another document meanwhile', async () => {
  const bar = (path: string) => <DesktopShellLocationBar path={path} onNavigate={async () => true} />;
  const redraw = render(bar('/garden'));
  const address = page.getByRole('textbox', { name: 'Address' });
  for (const [shown, next] of [
    ['/garden', '/garden/plan.txt'],
    ['/kitchen', '/kitchen/menu'], // the field has kept the focus
  ] as const) {
    redraw(bar(shown));
    await expect.element(address).toHaveValue(shown);
    (address.element() as HTMLInputElement).focus();
    await userEvent.keyboard('{ControlOrMeta>}a{/ControlOrMeta}');
    // The text is marked but not yet edited. Showing the new path now would drop the mark, and
    // `/shed` would be added to it and not replace it.
    redraw(bar(next));
    await userEvent.keyboard('/shed');
    await expect.element(address).toHaveValue('/shed');
    await userEvent.keyboard('{Enter}');
    // The navigation succeeded but `path` was not changed by it, so the field returns to the path
    // it was last given.
    await expect.element(address).toHaveValue(next);
  }
});

test('an address that is not there stays to be mended, although the one before it is found late', async () => {
  const answers = { '/garden': Promise.withResolvers<boolean>(), '/shet': Promise.withResolvers<boolean>() };
  const goTo = (typed: string) => answers[typed as keyof typeof answers].promise;
  render(<DesktopShellLocationBar path="/kitchen" onNavigate={goTo} />);
  const address = page.getByRole('textbox', { name: 'Address' });
  for (const typed of Object.keys(answers)) {
    await address.fill(typed);
    await userEvent.keyboard('{Enter}');
  }
  // The answer for `/garden` finds `/shet` in the field and is ignored; only the refusal of
  // `/shet` counts.
  answers['/garden'].resolve(true);
  answers['/shet'].resolve(false);
  await expect.element(address).toHaveAttribute('aria-invalid', 'true');
  await expect.element(address).toHaveValue('/shet');
});
