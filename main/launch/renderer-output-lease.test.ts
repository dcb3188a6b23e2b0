import { spawnSync } from 'node:child_process';
import { mkdirSync, readdirSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { acquireRendererOutputLease, type RendererOutputMode } from './renderer-output-lease.ts';

let project: string;
let claims: string;
beforeEach(() => {
  project = makeTestFolder();
  claims = path.join(project, '.dist.marrovek-leases');
});

const acquire = (mode: RendererOutputMode) =>
  acquireRendererOutputLease({ outputDirectory: path.join(project, 'dist'), mode });

test('running applications share the output, a build has it alone', async () => {
  const first = await acquire('preview');
  const second = await acquire('preview');
  await expect(acquire('build')).rejects.toMatchObject({
    code: 'RENDERER_OUTPUT_IN_USE',
    usedBy: 'preview',
    message: expect.stringContaining(`(PID ${process.pid}). Close the preview normally`),
  });
  first();
  first();
  await expect(acquire('build')).rejects.toThrow('Cannot replace renderer output');
  second();

  const build = await acquire('build');
  await expect(acquire('preview')).rejects.toThrow('Wait for the build to finish');
  await expect(acquire('build')).rejects.toMatchObject({ usedBy: 'build' });
  build();
  expect(readdirSync(claims)).toEqual([]); // refused claims have left nothing either
});

test('the claim of a killed process does not count, and that of one that ends is gone', async () => {
  const module = new URL('renderer-output-lease.ts', import.meta.url).href;
  const run = (end: string) =>
    spawnSync(process.execPath, [
      '--input-type=module',
      '--eval',
      `import { acquireRendererOutputLease } from ${JSON.stringify(module)};
       await acquireRendererOutputLease({ outputDirectory: ${JSON.stringify(path.join(project, 'dist'))}, mode: 'build' });
       ${end}`,
    ]);
  run('process.exit(1)');
  expect(readdirSync(claims)).toEqual([]);
  run('process.kill(process.pid, "SIGKILL")');
  expect(readdirSync(claims)).toHaveLength(1);

  const release = await acquire('preview');
  expect(readdirSync(claims)).toHaveLength(1);
  release();
});

test.runIf(process.platform === 'linux')(
  'a thread that got the number of a dead process holds nothing',
  async () => {
    const thread = readdirSync('/proc/self/task').find((id) => id !== String(process.pid));
    mkdirSync(path.join(claims, `build-${thread}-0`), { recursive: true });
    const release = await acquire('preview');
    release();
    expect(readdirSync(claims)).toEqual([]);
  },
);

test('refuses a lease folder that holds anything else', async () => {
  mkdirSync(path.join(claims, 'notes'), { recursive: true });
  await expect(acquire('preview')).rejects.toThrow('Unrecognized renderer output lease: notes');
  expect(readdirSync(claims)).toEqual(['notes']);
});
