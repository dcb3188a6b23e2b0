/*
 * Tests the way of an app preview from finding what could be run, through writing the choice into
 * the app's file, to running it from a window with several folders. The first parts use a folder
 * held in memory, whose `write` is a mock that stores nothing, so the tests look at its calls and
 * at the returned content. The last test goes through the workbench's data port with a hand-made
 * bridge, to see how addresses and runtime states are translated between the viewer and the
 * folders.
 */
import { expect, test, vi } from 'vitest';
import type { WorkspaceNode, WorkspaceTextFile } from '#shared/files/workspace-file-records.ts';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import type { DesktopWith } from '#shared/has-service.ts';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import type { AppPreviewSetup } from '#ui/core/app-preview.ts';
import { createWorkbenchWorkspace } from '#ui/core/workbench-workspace.ts';
import { createWorkbenchDataPort } from '../files/workbench-data-port.ts';
import { createWorkspaceEditorServices } from '../files/workspace-editor-services.ts';
import { configureAppPreview } from './configure-app-preview.ts';
import { detectAppPreviewSetup } from './detect-app-preview-setup.ts';
import type { FolderFiles } from './folder-files.ts';

/** A folder with these files, and a note of what is written into it. */
function openFolder(contents: Readonly<Record<string, string | object>>) {
  const paths = Object.keys(contents);
  // Reports success but leaves `contents` as it was: a later read still gives the old text.
  const write = vi.fn<FolderFiles['write']>(async () => ({ ok: true, version: 'next' }));
  const files: FolderFiles = {
    async list(folder) {
      // The slash keeps 'shop' from also matching a neighbour such as 'shopping/a.md'; null stands
      // for the root.
      const start = folder === null ? '' : `${folder}/`;
      const inside = paths.filter((path) => path.startsWith(start)).map((path) => path.slice(start.length));
      // Folders exist only through the files in them, so a path without any fails like a missing
      // folder. The check for a working folder relies on this.
      if (inside.length === 0) throw new Error('There is no such folder.');
      // Several files in one subfolder share their first segment, and the set makes one entry of
      // them.
      const names = new Set(inside.map((path) => path.split('/')[0]!));
      return [...names].map((name) => {
        // For 'shop', the rest 'package.json' is a whole path and so a file, while 'api' occurs
        // only as the start of 'api/package.json' and so is a folder.
        const type = inside.includes(name) ? 'file' : 'folder';
        return { name, path: start + name, type } as WorkspaceNode;
      });
    },
    async read(path) {
      const content = contents[path];
      if (content === undefined) throw new Error('There is no such file.');
      // Strings are handed out unchanged, which lets a test supply damaged JSON such as '{'.
      const text = typeof content === 'string' ? content : JSON.stringify(content);
      return { path, content: text, version: 'first' } as WorkspaceTextFile;
    },
    write,
  };
  return { files, write };
}

test('the scripts of the folder and of those inside it are offered, the likeliest first', async () => {
  const { files } = openFolder({
    'shop/Shop.marrovekapp': '',
    'shop/pnpm-lock.yaml': '',
    'shop/package.json': {
      scripts: { lint: 'next-lint .', start: 'next start', empty: ' ' },
      devDependencies: { vite: '8' },
    },
    'shop/api/package.json': { scripts: { start: 'node server.js', dev: 'vite' } },
    'shop/broken/package.json': '{',
    'shop/node_modules/package.json': { scripts: { dev: 'vite' } },
  });
  // The broken description and the one in node_modules must add nothing; the latter would
  // otherwise score as high as the `dev` script of api.
  const { projects } = await detectAppPreviewSetup(files, 'shop/Shop.marrovekapp');
  // The scores are 90 (50 + 10 + 30), 70 (60 + 10), 50 and 40 (10 + 30). `lint` gets Vite from the
  // dependencies, since 'next-lint' is not the word 'next', and for that reason gets no port
  // either.
  expect(projects.map(({ cwd, framework, command }) => [cwd, framework, command.join(' ')])).toEqual([
    ['.', 'Next.js', 'pnpm run start'],
    ['api', 'Vite', 'npm run dev -- --port ${port}'],
    ['api', 'Node.js', 'npm run start'],
    ['.', 'Vite', 'pnpm run lint'],
  ]);
  // The id joins folder, package manager and script, so equal script names in two folders stay
  // apart.
  expect(projects[0]).toMatchObject({ id: '.\npnpm\nstart', directoryLabel: 'shop' });
});

test('pages that begin a site come before the others', async () => {
  const { files } = openFolder({ 'b.html': '', 'a.html': '', 'INDEX.HTML': '', 'docs/index.htm': '' });
  const { htmlFiles } = await detectAppPreviewSetup(files, 'New.marrovekapp');
  // Both index pages lead whatever their case, ending or folder; within each group the label
  // decides.
  expect(htmlFiles.map(({ path }) => path)).toEqual(['docs/index.htm', 'INDEX.HTML', 'a.html', 'b.html']);
});

/**
 * The folder bad has a damaged description and docs has none, which gives the refusals below their
 * different causes.
 */
const site = {
  'site/App.marrovekapp': 'old',
  'site/index.html': '',
  'site/package.json': { scripts: { dev: 'vite' } },
  'site/bad/package.json': '{',
  'site/docs/a.md': '',
};
/**
 * `done` is handed back without being awaited, so that a test can expect either a result or a
 * rejection.
 */
const configure = (setup: AppPreviewSetup, expectedContent = 'old') => {
  const { files, write } = openFolder(site);
  const request = { path: 'site/App.marrovekapp', name: ' My site ', setup, expectedContent };
  return { done: configureAppPreview(files, request), write };
};
const run = (cwd: string, ...command: readonly string[]) => ({ kind: 'local-server', cwd, command }) as const;

// The python command names no package script, so docs passes without a package.json, which `npm
// start` there would need.
test.each([
  [{ kind: 'static-file', path: './index.html' }, { path: 'index.html' }, ['read']],
  [{ kind: 'existing-url', url: 'http://localhost:3000' }, { url: 'http://localhost:3000/' }, []],
  [run('.', 'npm', 'run', 'dev'), { url: 'http://localhost:${port}/' }, ['read', 'write']],
  [run('docs', 'python3', '-m', 'http.server'), { cwd: 'docs' }, ['read', 'write']],
] as const)('%j is written into the file of the app', async (setup, launch, workspace) => {
  const { done, write } = configure(setup);
  const { content, version } = await done;
  expect(JSON.parse(content)).toMatchObject({ name: 'My site', launch, permissions: { workspace } });
  expect(version).toBe('next');
  // 'first' is the version that came with the read. Passing it on lets the write notice a change
  // made in between.
  expect(write).toHaveBeenCalledWith('site/App.marrovekapp', content, 'first');
});

// In the last case yarn is given by its full path and is still recognised, so `build` is looked up
// and not found among the scripts.
test.each([
  [{ kind: 'static-file', path: 'gone.html' }, 'HTML file not found: gone.html'],
  [{ kind: 'static-file', path: '../secret.html' }, 'must stay inside the workspace.'],
  [run('gone', 'npm', 'start'), 'Working folder not found: gone'],
  [run('docs', 'npm', 'start'), 'No package.json was found in docs.'],
  [run('bad', 'npm', 'start'), 'package.json in bad is not valid JSON.'],
  [run('.', '/usr/bin/yarn', 'build'), 'Package script not found: build'],
] as const)('%j is refused, and nothing is written', async (setup, message) => {
  const { done, write } = configure(setup);
  await expect(done).rejects.toThrow(message);
  expect(write).not.toHaveBeenCalled();
});

test('another way to run a server leaves its variables alone', async () => {
  const env = { GREETING: 'hello' };
  // The old launch is a local server as well, which is the condition for keeping its variables.
  // `run` supplies that kind.
  const launch = { ...run('.', 'node', 'old.js'), url: 'http://localhost:${port}/', env };
  const before = JSON.stringify({ type: 'marrovek.app', version: 1, id: 'shop', launch });
  const { files } = openFolder({ 'App.marrovekapp': before });
  const setup = run('.', 'node', 'new.js');
  const request = { path: 'App.marrovekapp', name: 'Shop', setup, expectedContent: before };
  const { content } = await configureAppPreview(files, request);
  // Only the command is replaced: the id comes from the old file, and `env` from its launch.
  expect(JSON.parse(content)).toMatchObject({ id: 'shop', launch: { command: ['node', 'new.js'], env } });
});

test('an app that has changed meanwhile stays as it is', async () => {
  // The file holds 'old' while the request expects 'older', so the comparison fails before
  // anything is checked or written.
  const { done, write } = configure({ kind: 'static-file', path: 'index.html' }, 'older');
  await expect(done).rejects.toThrow('This App changed while setup was open.');
  expect(write).not.toHaveBeenCalled();
});

test('the window runs the apps of all its folders, where the main process can run any', async () => {
  // Builds a window with two folders on the given bridge and returns its app previews, which are
  // undefined where the service is lacking.
  const open = (desktop: Partial<DesktopWith<'app-previews'>>) => {
    const folders = ['garden', 'kitchen'].map(
      (name) => ({ id: name, workspaceInstanceId: name, path: `/home/${name}`, name }) as Workspace,
    );
    const bridge = desktop as DesktopBridge;
    const ports = folders.map(({ id, path }) => [id, createWorkspaceEditorServices(path, bridge)] as const);
    return createWorkbenchDataPort(createWorkbenchWorkspace(folders), new Map(ports), bridge).appPreview;
  };
  expect(open({ services: [] })).toBeUndefined();

  const startAppPreview = vi.fn<DesktopWith<'app-previews'>['startAppPreview']>();
  const listeners: Parameters<DesktopWith<'app-previews'>['onAppPreviewRuntimeState']>[0][] = [];
  const onAppPreviewRuntimeState: DesktopWith<'app-previews'>['onAppPreviewRuntimeState'] = (listener) => {
    // Hands back a real way to unsubscribe, so the test can see at the end that no listener is
    // left.
    listeners.push(listener);
    return () => void listeners.splice(listeners.indexOf(listener), 1);
  };
  const apps = open({ services: ['app-previews'], startAppPreview, onAppPreviewRuntimeState })!;
  // The address names the folder by its id and has the path encoded: kitchen becomes
  // '/home/kitchen', and '%20' a space.
  await apps.start('marrovek-local://workspace/kitchen/My%20shop.marrovekapp');
  expect(startAppPreview).toHaveBeenCalledWith({ rootPath: '/home/kitchen', path: 'My shop.marrovekapp' });
  // An address that stops at the folder names no app file, so it is refused.
  await expect(apps.start('marrovek-local://workspace/kitchen')).rejects.toThrow('cannot be previewed');

  const state = { rootPath: '/home/garden', path: 'a.marrovekapp' } as Parameters<(typeof listeners)[0]>[0];
  const onState = vi.fn();
  const unsubscribe = apps.subscribeRuntime!(onState);
  // Each registered listener hears of the state, yet it must come out once, because it belongs to
  // garden alone.
  for (const listener of listeners) listener(state);
  const shownPath = 'marrovek-local://workspace/garden/a.marrovekapp';
  expect(onState).toHaveBeenCalledExactlyOnceWith({ ...state, path: shownPath }); // as the viewer knows it
  unsubscribe();
  expect(listeners).toEqual([]);
});
