/*
 * Renders the banner over a text with two conflicts and checks that a double click on a pick
 * button resolves the first one only.
 */
import { useState, type ReactNode } from 'react';
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from '../../fixtures/render.tsx';
import '../../kit/styles/index.css';
import { ConflictMarkerBanner } from './conflict-marker-banner.tsx';

test('a double click settles one conflict, and not the next that comes to its place', async () => {
  const conflict = (name: string) => `<<<<<<< HEAD\n${name} old\n=======\n${name} new\n>>>>>>> other\n`;
  let text = conflict('a') + conflict('b');
  function Settling(): ReactNode {
    const [content, setContent] = useState(text);
    // `text` is written along with the state so that the assertion can read the result from
    // outside the component; the new render brings the second conflict under the pointer.
    const resolve = (resolved: string): void => setContent((text = resolved));
    return <ConflictMarkerBanner content={content} onResolve={resolve} />;
  }
  render(<Settling />);
  await page.getByRole('button', { name: 'Show conflicts' }).click();
  await userEvent.dblClick(page.getByRole('button', { name: 'Keep this side' }).first());
  expect(text).toBe(`a old\n${conflict('b')}`);
});
