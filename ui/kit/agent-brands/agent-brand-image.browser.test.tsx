/*
 * Draws two known brands and an unknown one under each colour mode and compares the file names
 * left in view.
 */
import { expect, test } from 'vitest';
import { render } from '../../fixtures/render.tsx';
import '../styles/index.css';
import { AgentBrandImage } from './agent-brand-image.tsx';

test.each([
  ['light', 'cursor.svg claude.svg'],
  ['dark', 'cursor-dark.svg claude.svg'],
])('in %s mode, signs are those that can be seen there', (mode, expected) => {
  render(
    <div className={mode}>
      <AgentBrandImage brandId="cursor" />
      <AgentBrandImage brandId="claude" />
      <AgentBrandImage brandId="an agent of tomorrow" />
    </div>,
  );
  // Both cursor pictures are in the document and the style sheet hides one, so presence alone
  // would prove nothing.
  const shown = [...document.images].filter((image) => image.checkVisibility());
  expect(shown.map(({ src }) => src.replace(/^.*\//, '')).join(' ')).toBe(expected);
});
