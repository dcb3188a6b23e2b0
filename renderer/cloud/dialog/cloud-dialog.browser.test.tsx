/*
 * Plays the cloud dialog in a browser against scripted answers, and checks what users see and
 * which requests go out. `showCloudDialog` renders it and returns a handle: `answer` replaces
 * replies by method and path, `signIn` changes the session, `changeGit` changes the repository,
 * and `calls` records the requests. Tests change these while the dialog is open, so the order of
 * steps matters. Before checking that something is absent, they mostly wait for something visible,
 * because `elements()` looks once and doesn't retry.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '#ui/kit/styles/index.css';
import { showCloudDialog } from '../../fixtures/cloud-dialog.tsx';
import { ada, CLOUD_PROJECT_ANSWERS, cloudProject } from '../../fixtures/cloud-samples.ts';
import { cloudFailure } from '../../fixtures/play-cloud.tsx';

const button = (name: string | RegExp) => page.getByRole('button', { name });

// Separates two kinds of field: the name is a real edit and must survive everything, while the
// branch was typed back to its old value and must follow the cloud again.
test('what is typed stays while the sign-in is renewed, a commit is made and the network fails', async () => {
  const cloud = await showCloudDialog({ route: 'settings' });
  const name = page.getByRole('textbox', { name: 'Name' });
  await name.fill('Meadow book');
  const branch = page.getByRole('textbox', { name: 'Branch' });
  await branch.fill('mainx');
  await branch.fill('main'); // no change after all
  // The session changes twice, yet it is the same user, so the draft has to stay.
  cloud.signIn({ ...ada, status: 'refreshing', expires_at: ada.expires_at + 3_600_000 });
  cloud.signIn({ ...ada, status: 'offline-authenticated' });
  cloud.answer({ 'GET /projects/project-1': () => Promise.reject(cloudFailure()) });
  cloud.changeGit({ headCommitId: 'b' });
  await expect.element(page.getByText(/can’t be reached/)).toBeVisible();
  await expect.element(button('Save changes')).toBeDisabled();

  // Meanwhile a colleague has changed the branch.
  const theirs = { ...cloudProject, bound_git_branch: 'release' };
  // The reply to the PUT lays the sent fields over the colleague's version, as a server that takes
  // partial changes would.
  cloud.answer({
    'GET /projects/project-1': theirs,
    'PUT /projects/project-1': ({ body }: { body: object }) => ({ ...theirs, ...body }),
  });
  cloud.signIn(ada);
  // An untouched field takes the new value from the cloud, here `release` in place of `main`.
  await expect.element(branch).toHaveValue('release');
  // Closing and opening again shows that the draft doesn't live and die with the dialog.
  await button('Close').click();
  await button('Open the cloud').click();
  await expect.element(name).toHaveValue('Meadow book');
  // The second click must not send a second request; the list of PUT bodies below has exactly one
  // entry.
  await userEvent.dblClick(button('Save changes'));
  await expect.element(page.getByText('Saved')).toBeVisible();
  const sent = cloud.calls.filter(({ method }) => method === 'PUT').map(({ body }) => body);
  // The name alone is sent. With the branch in the body, the colleague's `release` could be
  // overwritten.
  expect(sent).toEqual([{ name: 'Meadow book' }]);
});

// Once the first save is through, the cloud holds `Meadow book`, so the original name, typed again
// meanwhile, has become a change of its own.
test('who takes a change back while it is being saved can save that too', async () => {
  const cloud = await showCloudDialog({ route: 'settings' });
  const { promise: saving, resolve: save } = Promise.withResolvers<void>();
  cloud.answer({
    async 'PUT /projects/project-1'({ body }: { body: object }) {
      // Holds the reply until the test calls `save`, which leaves time to type while the request
      // is under way.
      await saving;
      const project = { ...cloudProject, ...body };
      cloud.answer({ 'GET /projects/project-1': project });
      return project;
    },
  });
  const name = page.getByRole('textbox', { name: 'Name' });
  await name.fill('Meadow book');
  await button('Save changes').click();
  // Has to happen before `save()`, or the field would be changed after saving and not during it.
  await name.fill(cloudProject.name);
  save();
  await expect.element(button('Save changes')).toBeEnabled();
  // The reply with the other name must not replace what stands in the field.
  await expect.element(name).toHaveValue(cloudProject.name);
});

// The PUT takes effect and then fails, as when the connection breaks before the reply arrives.
// Asking for the project again shows the typed name, so the dialog can tell that it was stored.
test('a change of which only the answer was lost counts as saved', async () => {
  const cloud = await showCloudDialog({ route: 'settings' });
  cloud.answer({
    'PUT /projects/project-1'({ body }: { body: object }) {
      // The new state is in place before the rejection, so whatever is asked after the failure
      // already finds it.
      cloud.answer({ 'GET /projects/project-1': { ...cloudProject, ...body } });
      return Promise.reject(cloudFailure());
    },
  });
  await page.getByRole('textbox', { name: 'Name' }).fill('Meadow book');
  await button('Save changes').click();
  await expect.element(page.getByText('Saved')).toBeVisible();
  expect(page.getByRole('alert').elements()).toEqual([]);
});

// The tree of the first project is held back until the folder leads to the second one. Its late
// files must then not show up under the new heading.
test('a project that is left shows nothing when its answer comes late', async () => {
  const late = Promise.withResolvers<object>();
  const cloud = await showCloudDialog({ answers: { 'GET /projects/project-1/tree': () => late.promise } });
  await expect.element(page.getByRole('heading', { name: 'Meadow guide' })).toBeVisible();
  const remote = 'http://localhost:4870/git/project-2.git';
  const target = { kind: 'project_root', project_id: 'project-2' };
  const project = { ...cloudProject, id: 'project-2', name: 'Kitchen', capabilities: [] };
  cloud.answer({
    'POST /projects/project-2/repository-context': { project, target },
    'GET /projects/project-2': project,
    'GET /projects/project-2/tree': { entries: [{ type: 'file', path: 'Soup.md', name: 'Soup.md' }] },
  });
  // The remote's address ends in `project-2.git`, and this is what moves the dialog to the other
  // project.
  cloud.changeGit({ remotes: [{ name: 'marrovek', fetchUrl: remote, pushUrl: remote, branches: [] }] });
  await expect.element(page.getByText('Soup.md')).toBeVisible();
  // Resolved only after `Soup.md` is visible, so that the old answer really comes last.
  late.resolve({ entries: [{ type: 'file', path: 'Of the meadow.md', name: 'Of the meadow.md' }] });
  await expect.element(page.getByRole('heading', { name: 'Kitchen' })).toBeVisible();
  expect(page.getByText('Of the meadow.md').elements()).toEqual([]);
  expect(button('Project settings').elements()).toEqual([]); // they may only read this one
});

// The two replies pull the session in opposite directions: the failing dashboard makes it offline,
// the tree signs it in again. If each such change had everything asked again, the requests would
// never end.
test('one question that nobody answers has the others asked once, and not without end', async () => {
  const cloud = await showCloudDialog();
  await expect.element(page.getByText('Seed list.csv')).toBeVisible();
  const countTrees = () => cloud.calls.filter(({ path }) => path.endsWith('/tree')).length;
  // Taken before the click, so that the trees asked for while opening don't count.
  const before = countTrees();
  const unanswered = vi.fn(() => {
    cloud.signIn({ ...ada, status: 'offline-authenticated' });
    return Promise.reject(cloudFailure());
  });
  cloud.answer({
    'GET /projects/project-1/dashboard': unanswered,
    'GET /projects/project-1/tree'() {
      cloud.signIn(ada); // there is a way to the cloud after all
      return CLOUD_PROJECT_ANSWERS['GET /projects/project-1/tree'];
    },
  });
  await button('Refresh').click();
  // More than one call proves that the failed question was asked again, which is when a loop would
  // start.
  await vi.waitUntil(() => unanswered.mock.calls.length > 1);
  // Gives surplus requests time to appear; checking at once could miss them.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(countTrees() - before).toBe(1);
});

// The samples hold a name that looks like markup and one in a right-to-left script. The first must
// be seen with its tags, as text and not as bold type.
test('names are texts, whatever stands in them, and never wider than their place', async () => {
  await showCloudDialog();
  await expect.element(page.getByText('<b>bold</b>.md')).toBeVisible();
  await expect.element(page.getByText('חומרים.md')).toBeVisible();
  const list = page.getByRole('list', { name: /^Files in the cloud/ }).element();
  // The two widths are equal as long as nothing sticks out sideways.
  expect(list.scrollWidth).toBe(list.clientWidth);
});

// A successful start of the sign-in brings no session by itself; that arrives separately, played
// here by `signIn`.
test('whoever is signed out is led through the browser, and to the project', async () => {
  const startCloudOAuth = vi.fn(async () => ({ ok: true }));
  const cloud = await showCloudDialog({ session: null, desktop: { startCloudOAuth } });
  await button('Sign in with the browser').click();
  expect(startCloudOAuth).toHaveBeenCalledTimes(1);
  // Without a session, nothing may be asked of the cloud.
  expect(cloud.calls).toEqual([]);
  cloud.signIn(ada);
  await expect.element(page.getByRole('heading', { name: 'Meadow guide' })).toBeVisible();
  // A session that belongs to another host than the app's doesn't count as signed in here, and the
  // page names that host.
  cloud.signIn({ ...ada, api_base_url: 'http://localhost:1/api/v1' });
  await expect.element(page.getByText(/signed in to localhost:1 as/)).toBeVisible();
});

// Restoring fails once because the keyring is locked. The button then tries to restore again
// before it turns to the browser, and this time it works.
test('whoever unlocks the keyring is signed in again without the browser', async () => {
  const startCloudOAuth = vi.fn(async () => ({ ok: true }));
  const locked = Object.assign(new Error('Locked.'), { code: 'SECURE_STORAGE_UNAVAILABLE' });
  const restoreCloudSession = vi.fn().mockRejectedValueOnce(locked);
  const cloud = await showCloudDialog({ session: null, desktop: { startCloudOAuth, restoreCloudSession } });
  await expect.element(page.getByText(/keyring is missing or locked/)).toBeVisible();
  // Set once the message is visible, when the first call has already used up the rejection.
  restoreCloudSession.mockImplementationOnce(async () => {
    cloud.signIn(ada);
    return ada;
  });
  await button('Sign in with the browser').click();
  await expect.element(page.getByRole('heading', { name: 'Meadow guide' })).toBeVisible();
  expect(startCloudOAuth).not.toHaveBeenCalled();
});

// The reply to a question about `project-1` carries the id `project-2`. It must end as an error,
// without a form that could save to the wrong project.
test('what the cloud says of another project is not shown, and can’t be changed', async () => {
  const other = { ...cloudProject, id: 'project-2', name: 'Kitchen' };
  await showCloudDialog({ route: 'settings', answers: { 'GET /projects/project-1': other } });
  await expect.element(page.getByRole('alert')).toBeVisible();
  expect(button('Save changes').elements()).toEqual([]);
});

// A 403 still offers a way out, but signing out happens only after the confirmation.
test('a project that may not be seen says so, and another account is only taken after a question', async () => {
  await showCloudDialog({
    answers: { 'POST /projects/project-1/repository-context': () => Promise.reject(cloudFailure(403)) },
  });
  await button('Use another account…').click();
  // Looks for the button inside the question, which shows that the first click alone did not sign
  // out.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Sign out' }).click();
  await expect.element(button('Sign in with the browser')).toBeVisible();
});

// With a 404 there is no project to show, yet the folder still has a remote that can be removed.
test('a folder whose project was deleted can be disconnected from it', async () => {
  const removeGitRemote = vi.fn(async () => ({ ok: true }));
  const cloud = await showCloudDialog({
    answers: { 'POST /projects/project-1/repository-context': () => Promise.reject(cloudFailure(404)) },
    desktop: { services: ['cloud-account', 'git'], removeGitRemote },
  });
  await button('Disconnect').click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Disconnect' }).click();
  await vi.waitUntil(() => removeGitRemote.mock.calls.length === 1);
  // The mock merely records the call, so the test itself plays the change of the repository that
  // follows.
  cloud.changeGit({ remotes: [] });
  await expect.element(button('Disconnect')).not.toBeInTheDocument();
});

// Disconnecting concerns the remote of the local folder, so it needs no capability in the project,
// unlike the settings.
test('whoever may only read a project can still part their folder from it', async () => {
  const project = { ...cloudProject, capabilities: [] };
  const target = { kind: 'project_root', project_id: project.id };
  await showCloudDialog({
    answers: {
      'POST /projects/project-1/repository-context': { project, target },
      'GET /projects/project-1': project,
    },
    desktop: { services: ['cloud-account', 'git'] },
  });
  await expect.element(button('Disconnect')).toBeVisible();
  expect(button('Project settings').elements()).toEqual([]);
});

test('of two projects to which a folder leads, its user keeps one', async () => {
  const remotes = ['project-1', 'project-2'].map((name) => {
    const address = `http://localhost:4870/git/${name}.git`;
    return { name, fetchUrl: address, pushUrl: address, branches: [] };
  });
  // Uses `cloud` before its declaration further down. That works because the mock runs on a click,
  // when `cloud` has long been set.
  const removeGitRemote = vi.fn(async () => {
    cloud.changeGit({ remotes: remotes.slice(0, 1) });
    return { ok: true };
  });
  const cloud = await showCloudDialog({ desktop: { services: ['cloud-account', 'git'], removeGitRemote } });
  cloud.changeGit({ remotes });
  await expect.element(page.getByText(/leads to .*project-2/)).toBeVisible();
  // The last button belongs to the second remote, so `project-1` is the one that stays.
  await button('Disconnect').last().click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Disconnect' }).click();
  await expect.element(page.getByText('Seed list.csv')).toBeVisible();
  // Names the exact remote, because removing the wrong one would also leave a single project.
  expect(removeGitRemote).toHaveBeenCalledExactlyOnceWith({ rootPath: '/meadow', remoteName: 'project-2' });
});

// The target changes from the whole project to a scope of it. The offer to connect again must go,
// while the rest of the settings stays usable.
test('only a folder with the whole project can get its remote anew', async () => {
  const cloud = await showCloudDialog({
    route: 'settings',
    desktop: {
      services: ['cloud-account', 'cloud-publishing'],
      // Subscribing has to return a function that unsubscribes, even where no progress is ever
      // reported.
      onCloudInitializationProgress: () => () => {},
      cloudInitializationGetState: async () => ({ ok: true, state: null }),
    },
  });
  await expect.element(button('Connect again')).toBeVisible();
  const target = { kind: 'scope', project_id: 'project-1', scope_id: 'plans' };
  cloud.answer({ 'POST /projects/project-1/repository-context': { project: cloudProject, target } });
  const address = 'http://localhost:4870/git/project-1/scopes/plans.git';
  cloud.changeGit({ remotes: [{ name: 'origin', fetchUrl: address, pushUrl: address, branches: [] }] });
  await expect.element(button('Connect again')).not.toBeInTheDocument();
  await expect.element(page.getByRole('textbox', { name: 'Branch' })).toBeVisible();
});

// A failed request shows an error and not the text for an empty project. That text appears after a
// retry that really answers with no entries.
test('a list that never came is not an empty one', async () => {
  const cloud = await showCloudDialog({
    answers: { 'GET /projects/project-1/tree': () => Promise.reject(cloudFailure(500)) },
  });
  await expect.element(page.getByRole('alert')).toBeVisible();
  cloud.answer({ 'GET /projects/project-1/tree': { entries: [] } });
  await button('Try again').click();
  await expect.element(page.getByText(/There are no files yet/)).toBeVisible();
});
