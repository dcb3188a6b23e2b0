import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { chmod, mkdir, readdir, stat, utimes, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import type { FakePage } from '#runtime/fake/fake-page.ts';
import { createFakeRuntime, type FakeRuntime } from '#runtime/fake/fake-runtime.ts';
import type { Wire } from '#runtime/port.ts';
import type { ProjectLocationGrant } from '#shared/projects/project-entry-records.ts';
import { startTestApplication } from '../../test-application.ts';

let folder: string;
let projects: string;
let fake: FakeRuntime;
let page: FakePage;

beforeEach(async () => {
  folder = makeTestFolder();
  projects = path.join(folder, 'projects');
  await mkdir(projects);
  fake = createFakeRuntime({ folder });
  vi.spyOn(console, 'info').mockImplementation(() => {});
  await startTestApplication(fake.runtime);
  page = fake.inside(fake.runtime.windows()[0]!.page);

  const origin = path.join(folder, 'remote/ada/notes.git');
  execFileSync('git', ['init', '--quiet', origin]);
  const author = ['-c', 'user.name=Ada', '-c', 'user.email=ada@example.org'];
  execFileSync('git', [...author, 'commit', '--quiet', '--allow-empty', '-m', 'One'], { cwd: origin });
  await configureGit(`[url "${folder}/remote/"]\n  insteadOf = https://github.com/`);
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

async function configureGit(text: string): Promise<void> {
  await writeFile(path.join(folder, 'gitconfig'), text);
  vi.stubEnv('GIT_CONFIG_GLOBAL', path.join(folder, 'gitconfig'));
}

/** Runs when a clone is almost complete, in its folder. */
async function afterCheckout(script: string): Promise<void> {
  await mkdir(path.join(folder, 'template/hooks'), { recursive: true });
  await writeFile(path.join(folder, 'template/hooks/post-checkout'), `#!/bin/sh\n${script}\n`);
  await chmod(path.join(folder, 'template/hooks/post-checkout'), 0o755);
  vi.stubEnv('GIT_TEMPLATE_DIR', path.join(folder, 'template'));
}

async function grantLocation(): Promise<string> {
  fake.user.pickNext([projects]);
  const grant = (await page.request(
    'workspace:select-project-location-current',
  )) as unknown as ProjectLocationGrant;
  expect(grant.path).toBe(projects);
  return grant.grantId;
}
const create = (request: Wire) =>
  page.request('workspace:create-project-current', {
    name: 'Garden',
    source: { kind: 'blank' },
    ...Object(request),
  });
const clone = (request: Wire = {}) =>
  page.request('workspace:clone-repository-current', {
    repositoryUrl: 'https://github.com/ada/notes.git',
    ...Object(request),
  });

test('a location serves one creation with all its retries', async () => {
  const old = await grantLocation();
  const locationGrantId = await grantLocation();
  const operationId = randomUUID();
  await expect(create({ operationId, locationGrantId: old })).rejects.toThrow('Choose a project location');
  const created = await create({ operationId, locationGrantId });
  expect(created).toMatchObject({
    opening: { status: 'opened', result: { path: path.join(projects, 'Garden') } },
  });
  expect(await create({ operationId, locationGrantId })).toMatchObject({ opening: { status: 'opened' } });

  const another = { name: 'Kitchen', operationId: randomUUID(), locationGrantId };
  await expect(create(another)).rejects.toThrow('Choose a new project location');
  await expect(clone({ locationGrantId })).rejects.toThrow('Choose a new project location');
  const taken = { operationId: randomUUID(), locationGrantId: await grantLocation() };
  await expect(create(taken)).rejects.toThrow(
    'A file or folder named “Garden” already exists in that location.',
  );
  expect(await readdir(projects)).toEqual(['Garden']);
});

test('a window does one thing at a time', async () => {
  const picked = Promise.withResolvers<readonly string[]>();
  fake.user.pickNext(picked.promise);
  const attaching = page.request('workspace:select-folder-attach');
  await expect(page.request('workspace:default-project-location-current')).rejects.toThrow(
    'already in progress',
  );
  picked.resolve([projects]);
  expect(await attaching).toMatchObject({ status: 'attached-current', path: projects });
  expect(await page.request('workspace:default-project-location-current')).toMatchObject({
    path: path.join(folder, 'documents/Marrovek'),
  });
});

test('a clone opens in the window, with the rights of any other folder, and clears away a dead one', async () => {
  const abandoned = path.join(projects, '.marrovek-clone-notes-.marrovek-999999999-0a1b.tmp');
  await mkdir(abandoned);
  await utimes(abandoned, 0, 0);
  fake.user.pickNext([projects]);
  expect(await clone()).toMatchObject({
    status: 'opened-current',
    workspace: { name: 'notes', commitCount: 1 },
  });
  expect(await readdir(projects)).toEqual(['notes']);
  expect((await stat(path.join(projects, 'notes'))).mode).toBe((await stat(projects)).mode);
  await expect(clone({ locationGrantId: await grantLocation() })).rejects.toThrow('“notes” already exists');
});

test('a folder that appears while a clone runs is left alone', async () => {
  await afterCheckout(`mkdir ../notes && touch ../notes/theirs`);
  await expect(clone({ locationGrantId: await grantLocation() })).rejects.toThrow('“notes” already exists');
  expect(await readdir(projects)).toEqual(['notes']);
  expect(await readdir(path.join(projects, 'notes'))).toEqual(['theirs']);
});

test.each([
  ['ssh', 'git@github.com: Permission denied (publickey).', 'GitHub authentication failed. Use an SSH URL'],
  ['ssh', 'Host key verification failed.', 'Host key verification failed.'],
  ['ssh', 'fatal: write error: No space left on device', 'The disk is full.'],
  ['https', '', 'GitHub can’t be reached.'],
])('a failed clone over %s with "%s" says why and leaves nothing', async (scheme, words, message) => {
  await configureGit(`[url "http://127.0.0.1:9/"]\n  insteadOf = https://github.com/`);
  vi.stubEnv('GIT_SSH_COMMAND', `echo '${words}' >&2; exit 255;`);
  const repositoryUrl =
    scheme === 'ssh' ? 'git@github.com:ada/notes.git' : 'https://github.com/ada/notes.git';
  await expect(clone({ repositoryUrl, locationGrantId: await grantLocation() })).rejects.toThrow(message);
  expect(await readdir(projects)).toEqual([]);
});

test('a clone ends with its window', async () => {
  await afterCheckout(`touch ${folder}/begun; exec sleep 60`);
  const cloning = clone({ locationGrantId: await grantLocation() }).catch(String);
  await vi.waitUntil(() => existsSync(path.join(folder, 'begun')));
  fake.runtime.windows()[0]?.page.close();
  await cloning;
  await vi.waitUntil(async () => (await readdir(projects)).length === 0);
});
