/*
 * Drives the cloud dialog in a browser against a scripted desktop, and checks both what a user
 * sees and which requests go out. The tests follow a publishing begun here, one that runs in
 * another window, and one that stopped while the cloud was out of reach. They share `stopped`, a
 * state with a retry and a deletion on offer, and a small set of locators.
 */
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '#ui/kit/styles/index.css';
import type {
  CloudInitializationState,
  CloudPublishProgress,
  CloudStartRequest,
} from '#shared/cloud/cloud-publishing.ts';
import { showCloudDialog } from '../../fixtures/cloud-dialog.tsx';
import { ada } from '../../fixtures/cloud-samples.ts';

const button = (name: string | RegExp) => page.getByRole('button', { name });
const question = page.getByRole('alertdialog');

/**
 * The cast lets the state be partial. Its projectId is undefined and not null, so the description
 * is the one for an empty project; 'empty' together with 'failed' gives the title of a stopped
 * upload.
 */
const stopped = {
  operationId: 'operation-1',
  project: 'empty',
  push: 'failed',
  local: 'clean',
  cleanup: 'none',
  projectName: 'Meadow',
  organizationId: 'org-2',
  selectedSourceBranch: 'main',
  availableActions: ['retry-push', 'delete-empty-project'],
} as unknown as CloudInitializationState;

/**
 * `more` is spread last, so a test can add fields such as `folder` to the error.
 */
const failed = (code: string, state: CloudInitializationState | null, more = {}) => ({
  ok: false,
  state,
  error: { code, message: 'No.', retryable: true, ...more },
});

test('a folder is published where it was meant to go, once, and goes on where it has stopped', async () => {
  const asked: CloudStartRequest[] = [];
  // Handed out in this order, one for each start request. The first leaves no state, so the offer
  // stays; the second leaves one to go on from; the third is published.
  const results: unknown[] = [
    failed('UPPER_FOLDER_UNCONFIRMED', null, { folder: 'Farm' }),
    failed('PUSH_FAILED', stopped),
    { ok: true, state: { ...stopped, project: 'published' } },
  ];
  const cloud = await showCloudDialog({
    remote: null,
    answers: {
      'GET /organizations/': [
        { id: 'org-1', name: 'Meadow group' },
        { id: 'org-2', name: 'Village council' },
      ],
    },
    desktop: {
      services: ['cloud-account', 'cloud-publishing'],
      onCloudInitializationProgress: () => () => {},
      cloudInitializationGetState: async () => ({ ok: true, state: null }),
      async cloudInitializationStart(request: CloudStartRequest) {
        asked.push(request);
        return results.shift();
      },
    },
  });
  await expect.element(button('Publish')).toBeDisabled();
  await page.getByRole('combobox', { name: 'Organization' }).selectOptions('Village council');
  await button('Publish').click();
  await expect.element(question).toBeVisible();
  cloud.changeGit({ branch: 'diary' }); // nobody has agreed to publish that
  await expect.element(question).not.toBeInTheDocument();
  cloud.changeGit({ branch: 'main' });
  await expect.element(page.getByText(/main/)).toBeVisible();
  expect(question.elements()).toEqual([]); // by now they may be doing something else
  await button('Publish').click();
  // Both clicks together may send one request: `run` marks the folder as busy before it awaits
  // anything, and a further call returns null.
  await userEvent.dblClick(question.getByRole('button', { name: 'Publish' }));

  await expect.element(page.getByText(/begins in a folder above/)).toBeVisible();
  await button('Publish').click();
  await expect.element(question.getByText(/Farm/)).toBeVisible();
  await question.getByRole('button', { name: 'Publish' }).click();

  await expect.element(page.getByRole('heading', { name: 'The upload has stopped' })).toBeVisible();
  // No question comes up this time. The latest failure is PUSH_FAILED, which names no folder, so
  // the button goes on at once, and `publish` takes 'Farm' from the request before.
  await userEvent.dblClick(button('Try again'));
  const remote = 'http://localhost:4870/git/project-1.git';
  // The scripted desktop changes no repository, so the test itself reports the remote, and then
  // waits for the contents of the project.
  cloud.changeGit({ remotes: [{ name: 'marrovek', fetchUrl: remote, pushUrl: remote, branches: [] }] });
  await expect.element(page.getByText('Seed list.csv')).toBeVisible();
  // The length of the list is compared too, so a double click that had sent two requests would
  // fail here.
  expect(asked).toMatchObject([
    { organizationId: 'org-2', sourceBranch: 'main', confirmedFolder: null },
    { organizationId: 'org-2', confirmedFolder: 'Farm' },
    { operationId: 'operation-1', action: 'retry-push', confirmedFolder: 'Farm' },
  ]);
});

test('what another window publishes is only followed until it has stopped, and can then be given up', async () => {
  let tell: (progress: CloudPublishProgress) => void;
  await showCloudDialog({
    remote: null,
    desktop: {
      services: ['cloud-account', 'cloud-publishing'],
      // Keeps the listener that the dialog registers, so that the test can speak for the other
      // window.
      onCloudInitializationProgress(listener: typeof tell) {
        tell = listener;
        return () => {};
      },
      // A runningStage sends `read` through `hear` instead of `take`: the folder is busy at step
      // 3, though this window has started nothing.
      cloudInitializationGetState: async () => ({ ok: true, state: stopped, runningStage: 'uploading' }),
      // Never settles, so the folder stays busy and the message about giving up can be seen.
      cloudInitializationCleanup: () => new Promise(() => {}),
    },
  });
  await expect.element(page.getByRole('status')).toHaveTextContent('Upload the history');
  await expect.element(button('Try again')).not.toBeInTheDocument();
  // The stage 'stopped' ends isBusy and stores the state even when it is null, which decides
  // between the offer and the stopped page.
  const tellEnd = (state: typeof stopped | null) =>
    tell({ rootPath: '/meadow', operationId: null, stage: 'stopped', state, updatedAt: '' });
  tellEnd(null); // it was refused, and left nothing
  await expect.element(button('Publish')).toBeVisible();
  tellEnd(stopped);
  await expect.element(button('Try again')).toBeVisible();
  await button('Give up…').click();
  await question.getByRole('button', { name: 'Give up' }).click();
  await expect.element(page.getByText('Publishing is being given up')).toBeVisible();
});

test('a publishing that the network has stopped says so, and finds out when it can go on', async () => {
  const cloud = await showCloudDialog({
    remote: null,
    session: { ...ada, status: 'offline-authenticated' },
    desktop: {
      services: ['cloud-account', 'cloud-publishing'],
      onCloudInitializationProgress: () => () => {},
      cloudInitializationGetState: async () => ({ ok: true, state: stopped }),
    },
  });
  await expect.element(page.getByText('The cloud can’t be reached.')).toBeVisible();
  await expect.element(button('Try again')).toBeDisabled();
  // Exactly one call is expected: the list of organizations, whose answer tells whether the cloud
  // is there.
  expect(cloud.calls).toMatchObject([{ method: 'GET', path: '/organizations/' }]);
  // The button has to come back by itself, without the dialog being opened again.
  cloud.signIn(ada);
  await expect.element(button('Try again')).toBeEnabled();
});
