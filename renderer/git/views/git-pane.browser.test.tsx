/*
 * Mounts the git pane in a real browser on top of a fake git port and drives it with keys and
 * clicks. Results are read from two sides: the accessible names, dialogs and focus in the page,
 * and the list of calls that the fake hands back. Since staging and committing run asynchronously,
 * most checks wait for the page to catch up before the next key is sent. The display mode is kept
 * in a module store outside the pane, so a test that changes it has to put it back.
 */
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from '#ui/fixtures/render.tsx';
import '#ui/kit/styles/index.css';
import { WindowLook } from '../../fixtures/window-look.tsx';
import { gitDisplayMode } from '../display-mode.ts';
import { createFakeGit } from '../../fixtures/fake-git-port.ts';
import { createGitFeature } from '../git-feature.ts';
import { GitPane } from './git-pane.tsx';

/**
 * Gives back the fake rather than the feature, so that a test can read its calls, make an
 * operation fail or change the repository after the pane is up. The document and author ports do
 * nothing here.
 */
async function show(repository: Parameters<typeof createFakeGit>[0]) {
  const fake = createFakeGit(repository);
  const git = createGitFeature({
    rootPath: '/garden',
    port: fake.port,
    documents: { save: async () => {}, freeze: async () => async () => {}, leaveFilesAlone: () => () => {} },
    author: { get: () => null, set: () => {} },
  });
  git.start();
  render(
    <WindowLook>
      <div style={{ display: 'flex', width: 420, height: 600 }}>
        <GitPane git={git} onOpenFile={() => {}} onShowFailure={() => {}} onOpenAddress={() => {}} />
      </div>
    </WindowLook>,
  );
  return fake;
}

/**
 * A plain string matches any part of the name, without regard to case. Where 'Stage' or 'Commit'
 * alone is meant, the tests therefore ask with exact.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name });
/**
 * Exact, because 'a.md' is also a part of the names of the stage and discard buttons in the same
 * row.
 */
const row = (name: string) => page.getByRole('button', { name, exact: true });
/**
 * Icon buttons carry their name in aria-label, rows and text buttons in their content.
 */
const focused = () => document.activeElement?.ariaLabel ?? document.activeElement?.textContent;

test('the keys stage one file after the other, commit them, and go back to the list', async () => {
  const { calls, failures } = await show({ changed: ['a.md', 'b.md', 'c.md'] });
  // The two escapes are the Unicode marks that isolate a path from the writing direction around
  // it. They are part of the label, so a name without them would not match.
  await expect.element(button('Stage \u2068b.md\u2069')).toBeInTheDocument();
  (button('Stage \u2068b.md\u2069').element() as HTMLElement).focus();
  await userEvent.keyboard('{Enter}');
  await expect.element(button('Unstage \u2068b.md\u2069')).toBeInTheDocument();
  // Focus goes to the row that follows, from b to c. Once c is staged too, nothing follows it, and
  // focus falls back to a, the one file left.
  await expect.poll(focused).toBe('Stage \u2068c.md\u2069');
  await userEvent.keyboard('{Enter}');
  await expect.poll(focused).toBe('Stage \u2068a.md\u2069');

  await page.getByRole('textbox').fill('Move the pond');
  // Commits b and c, which are staged. The unstaged a.md stays in the list, and the next steps
  // open it.
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  await expect.element(button('Unstage \u2068b.md\u2069')).not.toBeInTheDocument();
  expect(calls).toContain('commit Move the pond');

  (row('a.md').element() as HTMLElement).focus();
  await userEvent.keyboard('{Enter}');
  await expect.poll(focused).toBe('Back');
  // Makes the next stage call fail with git's own text about a held lock. The pane has to show a
  // readable note while the change is open, not the raw message.
  failures.set('stage', "Unable to create '/garden/.git/index.lock': File exists.");
  await page.getByRole('button', { name: 'Stage', exact: true }).click();
  await expect.element(page.getByText(/^Another program is working with Git/)).toBeVisible();
  // The click on Stage has moved the focus, so it is put back before Escape is tried. Escape must
  // then lead to the row that was opened.
  (button('Back').element() as HTMLElement).focus();
  await userEvent.keyboard('{Escape}');
  await expect.poll(focused).toBe('a.md');

  (button('History').element() as HTMLElement).focus();
  await userEvent.keyboard('{Enter}');
  await expect.poll(focused).toBe('Back');
  await userEvent.keyboard('{Escape}');
  await expect.poll(focused).toBe('History');
});

test('a double click commits what is staged, and not the rest as well', async () => {
  const { calls } = await show({ staged: ['a.md'], changed: ['b.md'] });
  // The delay gives the first click time to take effect. A second click that counted could then
  // hit a button that stages b.md as well, and 'stage all' would appear in the calls.
  await page.getByRole('button', { name: 'Commit', exact: true }).dblClick({ delay: 100 });
  await expect.element(row('a.md')).not.toBeInTheDocument();
  expect(calls).not.toContain('stage all');
});

test('whoever knows of a commit that nobody has fetched yet can pull it', async () => {
  const { calls } = await show({});
  // Nothing is incoming here, so this is the pull button that a clean list offers at its end. The
  // check wants a fetch and a pull but does not look at their order.
  await page.getByRole('button', { name: 'Pull', exact: true }).click();
  await expect.poll(() => calls).toEqual(expect.arrayContaining(['fetch', 'pull']));
});

test('nothing is discarded before the user knows which files are lost for good', async () => {
  const { calls } = await show({ changed: ['a.md', 'new b.md'] });
  await button('More actions').click();
  await page.getByRole('menuitem', { name: /^Discard all/ }).click();
  // Two files have changed, but one counts as new: 'new b.md', which the later dialog offers to
  // delete.
  await expect.element(page.getByText(/^1 new file/)).toBeVisible();
  await button('Cancel').click();
  (button('Discard the changes in \u2068new b.md\u2069').element() as HTMLElement).click();
  // By now one question was cancelled and another is open, and neither may have discarded a thing.
  expect(calls).not.toContain('discard');
  await page
    .getByRole('alertdialog', { name: /^Delete/ })
    .getByRole('button', { name: 'Delete' })
    .click();
  await expect.element(row('new b.md')).not.toBeInTheDocument();
});

test('who looks for what was put aside, while other changes are in the way, is told how it comes back', async () => {
  await show({ changed: ['a.md'], stashed: 1 });
  await button('More actions').click();
  // The pattern wants the label and the reason in one accessible name, so the disabled item has to
  // say what to do first.
  const comesBack = page.getByRole('menuitem', { name: /^Bring back what was put aside.*Commit them/ });
  await expect.element(comesBack).toBeDisabled();
});

test('what a program changes shows, in a list of any length', async () => {
  const { change } = await show({});
  await expect.element(page.getByText('No changes')).toBeVisible();
  change({ changed: Array.from({ length: 10_000 }, (_, index) => `${index}.md`) });
  await expect.element(row('0.md')).toBeVisible();
  const list = page.getByRole('list', { name: 'Changed' }).element();
  list.scrollTop = list.scrollHeight;
  await expect.element(row('9999.md')).toBeVisible();
  // At about 34 pixels a row, some 18 rows fill the 600 pixels of the pane. The bound of 60 leaves
  // room for rows mounted beyond the edges, yet fails if the 10,000 are all mounted.
  expect(document.querySelectorAll('.git-resource-row').length).toBeLessThan(60);
});

test('who wants it simple has one list, and what was staged elsewhere is in it like anything else', async () => {
  gitDisplayMode.set({ mode: 'simple' });
  const { calls } = await show({ staged: ['a.md'], changed: ['b.md'] });
  await expect.element(row('a.md')).toBeVisible();
  await expect.element(row('b.md')).toBeVisible();
  expect(button(/^(?:Uns|S)tage/).elements()).toEqual([]);
  (button('Discard the changes in \u2068a.md\u2069').element() as HTMLElement).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Discard' }).click();
  await expect.element(row('a.md')).not.toBeInTheDocument();
  // The staged a.md has to be unstaged as well as discarded, although simple mode shows no
  // staging.
  expect(calls).toEqual(expect.arrayContaining(['unstage', 'discard']));
  await button('Commit').click();
  await expect.element(row('b.md')).not.toBeInTheDocument();
  gitDisplayMode.set({ mode: 'professional' });
});
