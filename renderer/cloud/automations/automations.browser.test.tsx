/*
 * Plays whole visits to the automations dialog in a browser, against a cloud whose answers are
 * given by method and path. Most tests open it through showAutomations, which keeps what is
 * written in a local list, so that a later read returns it. A test replaces single answers, up
 * front or midway, to make a request fail or wait. It then checks both what the page shows and
 * which requests were sent.
 */
import { beforeEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '#ui/kit/styles/index.css';
import { showCloudDialog } from '../../fixtures/cloud-dialog.tsx';
import { cloudProject } from '../../fixtures/cloud-samples.ts';
import { cloudFailure } from '../../fixtures/play-cloud.tsx';
import { experimentalSettings } from '../../preferences/preferences.ts';

const target = { kind: 'project_root', project_id: cloudProject.id };
/**
 * Saved on purpose with an option that no field of the provider describes, to show that saving the
 * form doesn't drop it.
 */
const fieldNotes = {
  id: 'notes',
  provider: 'notion',
  name: 'Field notes',
  status: 'active',
  target,
  target_path: 'Plans/Notes',
  config: {
    source: { provider: 'notion', resource_type: 'database', resource_id: 'db', resource_name: 'Notes 2026' },
    options: { depth: 2, unknown_to_the_form: 'stays' },
  },
  trigger: { type: 'schedule', schedule: '30 7 * * 1', timezone: 'Asia/Kolkata' },
};
/**
 * One provider without an account, one with an account and fields of its own, and one that only
 * sends and so must not be offered as a source.
 */
const providers = [
  { provider: 'url', display_name: 'Web page', category: 'datasource', auth: 'none' },
  {
    provider: 'notion',
    display_name: 'Notion',
    category: 'datasource',
    auth: 'oauth',
    config_fields: [
      { key: 'depth', label: 'Depth', type: 'number' },
      { key: 'api_key', label: 'Key', type: 'text' },
    ],
  },
  { provider: 'mail_out', display_name: 'Only sends', category: 'action', auth: 'none' },
];

interface Call {
  readonly method: string;
  readonly path: string;
  readonly body: object;
}

beforeEach(() => experimentalSettings.set({ enableCloudAutomation: true }));

/** The page of automations, over a service that keeps what it is sent. */
async function showAutomations(stored: readonly object[], answers: object = {}) {
  // Shared by the handlers below: the writes replace it, and the list request reads it anew each
  // time.
  let automations = stored;
  const change = (next: object) => {
    // Merges into every stored automation without looking at ids, so a test should store no more
    // than one.
    automations = automations.map((one) => ({ ...one, ...next }));
  };
  const cloud = await showCloudDialog({
    route: 'automation',
    answers: {
      'GET /projects/project-1/connectors': () => automations,
      'GET /integrations/connectors': providers,
      'GET /oauth/notion/status': { connected: true, workspace_name: 'Meadow group' },
      'GET /integrations/connections/notes/runs': [],
      'POST /integrations/connections'({ body }: Call) {
        // The id matches the paths of the PATCH and runs answers, so the new automation can be
        // opened and changed like a stored one.
        automations = [...automations, { ...body, id: 'notes', status: 'active' }];
        return { id: 'notes' };
      },
      'PATCH /integrations/connections/notes': ({ body }: Call) => change(body),
      'PATCH /integrations/connections/notes/trigger': ({ body }: Call) => change({ trigger: body }),
      ...answers,
    },
  });
  // Adds to the dialog's own handles, so a test can still replace answers and read the raw calls.
  return {
    ...cloud,
    // Leaves out reads and requests to other paths, so the expectations list just the writes to
    // integrations, in the order they were sent.
    readChanges: () =>
      cloud.calls
        .filter(({ method, path }) => method !== 'GET' && path.startsWith('/integrations'))
        .map(({ method, path, body }) => ({ call: `${method} ${path}`, body })),
  };
}

/**
 * Locators look up their element at each use, so they stay valid while the page renders anew.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name });
const choice = (name: string) => page.getByRole('combobox', { name });

test('a web page is copied every Monday morning in India, and opens again as the same', async () => {
  const cloud = await showAutomations([]);
  expect(button(/Only sends/).elements()).toEqual([]);
  await button(/Web page/).click();
  await button('Create').click();
  // The address is still empty, so the first press must end in a message; the single POST expected
  // below proves that it sent nothing.
  await expect.element(page.getByRole('alert')).toHaveTextContent('This is needed.');
  await page.getByRole('textbox', { name: 'Address' }).fill('https://example.test/weather');
  await choice('How often').selectOptions('weekly');
  await choice('Day').selectOptions('Monday');
  await page.getByLabelText('Time', { exact: true }).fill('07:30');
  await choice('Time zone').selectOptions('Asia/Kolkata');
  // Pressed twice in quick succession, yet the list of changes below must hold exactly one POST.
  await userEvent.dblClick(button('Create'));

  // No name was typed; the page takes the host of the address.
  await expect.element(page.getByRole('heading', { name: 'example.test' })).toBeVisible();
  await expect.element(page.getByText(/^Every.+Monday.+07:30.+Asia\/Kolkata/)).toBeVisible();
  // The reopened form must equal what was stored, or it would count as changed at once.
  await expect.element(button('Save changes')).toBeDisabled();
  expect(cloud.readChanges()).toMatchObject([
    {
      call: 'POST /integrations/connections',
      body: {
        project_id: 'project-1',
        config: { source: { resource_type: 'web_page', resource_url: 'https://example.test/weather' } },
        target_path: 'Web page',
        trigger: { type: 'schedule', schedule: '30 7 * * 1', timezone: 'Asia/Kolkata' },
      },
    },
  ]);
  await button('Automations').click(); // back to all of them
  await expect.element(page.getByRole('heading', { name: 'Automations' })).toBeVisible();
});

test('a change that is half made says which half, and goes on from there', async () => {
  // Only the schedule fails. The other PATCH keeps its normal answer, so the save succeeds by
  // half.
  const cloud = await showAutomations([fieldNotes], {
    'PATCH /integrations/connections/notes/trigger': () => Promise.reject(cloudFailure(500)),
  });
  await button(/Field notes/).click();
  const depth = page.getByRole('textbox', { name: /Depth/ });
  // The provider declares this field as plain text, but its key is api_key, and the form must hide
  // what is typed.
  await expect.element(page.getByLabelText(/Key/)).toHaveAttribute('type', 'password');
  // A decimal comma is refused. The message, the focus on the field and the empty list of changes
  // show that nothing was sent.
  await depth.fill('1,5');
  await button('Save changes').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Enter a number, such as 2 or 1.5.');
  await expect.element(depth).toHaveFocus();
  expect(cloud.readChanges()).toEqual([]);

  await depth.fill('3');
  // The outer slashes are gone in the request below, which carries "Plans/Notes/2026".
  await page.getByRole('textbox', { name: 'Folder of the project' }).fill('/Plans/Notes/2026/');
  await choice('Day').selectOptions('Friday');
  await button('Save changes').click();
  await expect.element(page.getByText(/are saved, the schedule isn’t/)).toBeVisible();
  // The unsaved choice, Friday, must survive the failure so that the next press can send it.
  await expect.element(choice('Day')).toHaveValue('5');
  cloud.answer({ 'PATCH /integrations/connections/notes/trigger': {} });
  await button('Save changes').click();
  await expect.element(page.getByText('Saved')).toBeVisible();
  const trigger = { type: 'schedule', schedule: '30 7 * * 5', timezone: 'Asia/Kolkata' };
  // Three writes for two presses: the settings went through the first time, so the second press
  // repeats the schedule alone. Depth is sent as the number 3, beside the option that the form
  // doesn't know.
  expect(cloud.readChanges()).toEqual([
    {
      call: 'PATCH /integrations/connections/notes',
      body: {
        config: { ...fieldNotes.config, options: { depth: 3, unknown_to_the_form: 'stays' } },
        target_path: 'Plans/Notes/2026',
        direction: 'inbound',
      },
    },
    { call: 'PATCH /integrations/connections/notes/trigger', body: trigger },
    { call: 'PATCH /integrations/connections/notes/trigger', body: trigger },
  ]);
});

test('whoever leaves before an automation is made, and presses again, gets one', async () => {
  const cloud = await showAutomations([], {
    'POST /integrations/connections': () => Promise.reject(cloudFailure()),
  });
  const address = page.getByRole('textbox', { name: 'Address' });
  // One full attempt, from choosing the source to leaving after the failure. Going back drops the
  // form, so the second attempt types everything again.
  async function create(): Promise<void> {
    await button(/Web page/).click();
    await address.fill('https://example.test/weather');
    await button('Create').click();
    await expect.element(page.getByRole('alert')).toBeVisible();
    await button('Back').click();
  }
  await create();
  await create();
  const [first, second] = cloud.calls.filter(({ path }) => path === '/integrations/connections');
  // Checked first, because two missing keys would also be equal.
  expect(first!.key).toBeTruthy();
  // The same key marks both requests as one and the same wish, although the form was left in
  // between.
  expect(second!.key).toBe(first!.key);
});

test('a time that was saved stays while the cloud cannot say what it holds now', async () => {
  const cloud = await showAutomations([fieldNotes]);
  await button(/Field notes/).click();
  const time = page.getByLabelText('Time', { exact: true });
  await time.fill('08:15');
  // Replaced only after the page has opened, so the change is saved but the read that follows
  // fails.
  cloud.answer({ 'GET /projects/project-1/connectors': () => Promise.reject(cloudFailure(500)) });
  await button('Save changes').click();
  await expect.element(page.getByText(/Last update/)).toBeVisible();
  await expect.element(button('Save changes')).toBeEnabled();
  // The page must not fall back to 07:30, the last time that it had read.
  await expect.element(time).toHaveValue('08:15');
});

test('whoever deletes an automation is not told that somebody else did', async () => {
  const cloud = await showAutomations([fieldNotes]);
  await button(/Field notes/).click();
  await button('Delete').click();
  // Holds back the list of providers until the test releases it, to keep the page in the state
  // right after the deletion.
  const slow = Promise.withResolvers<object>();
  // The automation is gone from the list as soon as it is deleted, which must not be reported as a
  // loss caused by others.
  cloud.answer({
    'DELETE /integrations/connections/notes': {},
    'GET /projects/project-1/connectors': [],
    'GET /integrations/connectors': () => slow.promise,
  });
  await userEvent.dblClick(page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }));
  await expect.element(page.getByRole('heading', { name: 'Automations' })).toBeVisible();
  // This looks just once and doesn't wait, so it has to follow the heading that shows the page has
  // changed.
  expect(page.getByRole('alert').elements()).toEqual([]);
  await button(/Web page/).click();
  // The source was chosen while the providers were still awaited; their late arrival must not
  // close the form.
  slow.resolve(providers);
  await expect.element(page.getByRole('textbox', { name: 'Address' })).toBeVisible();
  // The double press on the confirmation may send one request only.
  expect(cloud.readChanges().map(({ call }) => call)).toEqual(['DELETE /integrations/connections/notes']);
});

test('an account is connected in the browser, and what it can read is offered', async () => {
  const opened: string[] = [];
  // Calls the dialog directly, since this test stores no automation and needs its own answers for
  // the account.
  const cloud = await showCloudDialog({
    route: 'automation',
    answers: {
      'GET /integrations/connectors': providers,
      'GET /oauth/notion/status': { connected: false },
      'GET /oauth/notion/authorize': { authorization_url: 'file:///etc/passwd' },
      'GET /integrations/providers/notion/resources': {
        resources: [
          { id: 'a', name: 'Diary', type: 'page', authorized: false },
          { id: 'b', name: 'Notes', type: 'page', authorized: true },
        ],
      },
    },
    desktop: { openExternalUrl: async (url: string) => void opened.push(url) },
  });
  // The first address offered for signing in is a file on the computer, so the press must end in
  // an alert.
  await button(/Notion/).click();
  await button('Connect in the browser').click();
  await expect.element(page.getByRole('alert')).toBeVisible();
  cloud.answer({ 'GET /oauth/notion/authorize': { authorization_url: 'https://notion.test/authorize' } });
  await button('Connect in the browser').click();
  await expect.element(button('Open the browser again')).toBeVisible();
  // Covers both presses: the web address was handed to the desktop, the file address never was.
  expect(opened).toEqual(['https://notion.test/authorize']);

  cloud.answer({ 'GET /oauth/notion/status': { connected: true, workspace_name: 'Meadow group' } });
  // Stands for the user's return from the browser, on which the status is asked again. The new
  // answer has to be in place before it.
  dispatchEvent(new Event('focus'));
  // The account can see this page but isn't authorized to read it, so it is listed and can't be
  // chosen.
  await expect.element(button(/Diary/)).toBeDisabled();
  await button('Create').click();
  await expect.element(page.getByText('Choose what to copy.')).toBeVisible();
  await button(/Notes/).click();
  await expect.element(button('Change')).toBeVisible();
});

test('who may only read finds nothing that could only fail', async () => {
  // Without capabilities the user may look but not change. The same project goes into both answers
  // below, so they agree on that.
  const project = { ...cloudProject, capabilities: [] };
  await showAutomations([fieldNotes], {
    'GET /projects/project-1': project,
    'POST /projects/project-1/repository-context': { project, target, scope_path: '' },
  });
  await button(/Field notes/).click();
  // Waits until the automation is drawn; on a page that is still empty, the two checks below would
  // pass without proving anything.
  await expect.element(page.getByText(/^Every.+Monday/)).toBeVisible();
  expect(button(/Run now|Pause|Delete|Save|Change|New/).elements()).toEqual([]);
  expect(page.getByRole('textbox').elements()).toEqual([]);
});
