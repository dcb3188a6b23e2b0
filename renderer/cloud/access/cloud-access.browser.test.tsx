/*
 * Drives the cloud dialog in a browser against a played cloud, whose answers a test can swap
 * midway with cloud.answer and whose calls it reads from cloud.calls. The tests press what a
 * person would press, then check what the page shows or which requests went out, and in which
 * order. Swapped answers stand for what happens meanwhile: a colleague's change, a failing cloud,
 * a record just made.
 */
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '#ui/kit/styles/index.css';
import { showCloudDialog } from '../../fixtures/cloud-dialog.tsx';
import { CLOUD_PROJECT_ANSWERS } from '../../fixtures/cloud-samples.ts';
import { cloudFailure } from '../../fixtures/play-cloud.tsx';

const button = (name: string | RegExp) => page.getByRole('button', { name });
const [endpoint] = CLOUD_PROJECT_ANSWERS['GET /projects/project-1/mcp-endpoints'];

test('a right that is switched changes no other, and no key is seen', async () => {
  const cloud = await showCloudDialog({ route: 'mcp' });
  await button(/Reading assistant/).click();
  await expect.element(button('read')).toHaveAttribute('aria-pressed', 'true');
  // innerHTML holds attributes as well, so a key in a title would fail this too.
  expect(document.body.innerHTML).not.toContain(endpoint!.api_key);

  // Meanwhile a colleague has forbidden it to list.
  const theirs = { ...endpoint!, tools_config: { filesystem: { allowed_tools: ['read'] } } };
  // Given after the page has read its records: it still shows list as on, and only a fresh read
  // can tell otherwise.
  cloud.answer({
    'GET /projects/project-1/mcp-endpoints': [theirs],
    'PATCH /mcp/endpoints/mcp-1': ({ body }: { body: object }) => {
      cloud.answer({ 'GET /projects/project-1/mcp-endpoints': [{ ...theirs, ...body }] });
      return {};
    },
  });
  await button('search').click();
  await expect.element(button('list')).toHaveAttribute('aria-pressed', 'false');
  await expect.element(button('search')).toHaveAttribute('aria-pressed', 'true');
  await expect.element(button('search')).toHaveFocus(); // one goes on from there
  // The fresh record allows read, the press adds search, and list doesn't come back. allowed_tools
  // stays as it was; the new rights stand beside it in allowed.
  expect(cloud.calls.filter(({ method }) => method === 'PATCH').map(({ body }) => body)).toEqual([
    { tools_config: { filesystem: { allowed_tools: ['read'], allowed: ['read', 'search'] } } },
  ]);
});

test('what was hidden from a folder still stands there when the cloud cannot say what it holds now', async () => {
  const cloud = await showCloudDialog({
    route: 'mcp',
    answers: { 'PATCH /projects/project-1/scopes/plans': {} },
  });
  await button(/Reading assistant/).click();
  await button('Settings').click();
  const hidden = page.getByRole('textbox').last();
  await hidden.fill('*.key');
  // The change itself still succeeds; just the read that follows it fails.
  cloud.answer({ 'GET /projects/project-1/scopes': () => Promise.reject(cloudFailure(500)) });
  await button('Save changes').click();
  await expect.poll(() => cloud.calls.at(-1)?.method).toBe('GET');
  // The field is looked at once the button may be pressed again, so that the failed read has had
  // its effect.
  await expect.element(button('Save changes')).toBeEnabled();
  await expect.element(hidden).toHaveValue('*.key');
});

test('an access that is closed leaves no agent with rights behind', async () => {
  const cloud = await showCloudDialog({
    route: 'mcp',
    answers: { 'PATCH /mcp/endpoints/mcp-1': {}, 'DELETE /projects/project-1/scopes/plans': {} },
  });
  await button(/Reading assistant/).click();
  await button('Settings').click();
  await button('Close this access…').click();
  await button('Close access').click();
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument();
  const changes = cloud.calls.filter(({ method }) => method === 'PATCH' || method === 'DELETE');
  // An empty list takes all rights, and it must go out before the folder is deleted. toMatchObject
  // checks the order and the number of the calls as well.
  expect(changes).toMatchObject([
    { method: 'PATCH', body: { tools_config: { filesystem: { allowed: [] } } } },
    { method: 'DELETE' },
  ]);
});

test('what was made of half a new access is used by the next try', async () => {
  const scope = { id: 'site', name: 'Site', path: 'Site', max_mode: 'r', exclude: [] };
  const made = { ...scope, target: { kind: 'scope', project_id: 'project-1', scope_id: 'site' } };
  const scopes = CLOUD_PROJECT_ANSWERS['GET /projects/project-1/scopes'];
  const cloud = await showCloudDialog({
    route: 'access',
    answers: {
      'GET /projects/project-1/tree': { entries: [{ type: 'folder', path: 'Site', name: 'Site' }] },
      'POST /projects/project-1/scopes': () => {
        cloud.answer({ 'GET /projects/project-1/scopes': [...scopes, made] });
        return made;
      },
    },
  });
  await button('New access').click();
  await page.getByText('Let an AI agent work').click();
  await button('Site').click();
  await button('Create').click();
  // The folder has been made by now, the agent has not: its POST gets an answer only below.
  await expect.element(page.getByText(/couldn’t be created/)).toBeVisible();
  cloud.answer({
    'POST /mcp/endpoints': ({ body }: { body: object }) => {
      const created = { ...endpoint!, ...body, id: 'mcp-2' };
      cloud.answer({ 'GET /projects/project-1/mcp-endpoints': [endpoint, created] });
      return created;
    },
  });
  // Two quick presses must make one agent.
  await userEvent.dblClick(button('Create'));
  // MCP Server is the name that the request sends, so the dialog that opens is the new agent's.
  await expect.element(page.getByRole('dialog', { name: 'MCP Server' })).toBeVisible();
  const created = cloud.calls.filter(({ method, path }) => method === 'POST' && !path.endsWith('context'));
  // The folder once, since the second try uses the one that is there; the agent twice, for the
  // failed try and the one that worked.
  expect(created.map(({ path }) => path)).toEqual([
    '/projects/project-1/scopes',
    '/mcp/endpoints',
    '/mcp/endpoints',
  ]);
});
