import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from '#ui/fixtures/render.tsx';
import { DesktopShellLocationBar } from './location-bar.tsx';

test('what is being typed as an address stays when the window shows another document meanwhile', async () => {
  const visited: string[] = [];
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
  expect(visited).toEqual(['/kitchen/menu']);
  redraw(bar('/kitchen/menu'));
  await expect.element(address).toHaveValue('/kitchen/menu');

  await address.fill('/shed');
  arrival.resolve(true);
  await arrival.promise;
  await userEvent.keyboard('/tools{Enter}');
  expect(visited.at(-1)).toBe('/shed/tools');
});
