import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { ActivationError } from './activation-error.ts';
import { installFromRegistry } from './package-registry.ts';

const PUBLIC = 'https://registry.npmjs.org/';

test.each([
  ['https://packages.example/', 'https://packages.example/'],
  ['https://company.example/mirrors/npm', 'https://company.example/mirrors/npm/'],
  ['http://packages.example/', PUBLIC],
  ['https://me:secret@packages.example/', PUBLIC],
  ['undefined', PUBLIC],
  [null, PUBLIC], // no npm
])('a package that is nowhere was looked for where npm is set to %s', async (setting, registry) => {
  const homedir = makeTestFolder();
  const npm = path.join(homedir, 'npm');
  const script = `[ "$PWD" -ef "$HOME" ] && [ "$*" = 'config get registry' ] && echo '${setting}'`;
  if (setting !== null) writeFileSync(npm, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  const environment = { PATH: homedir, HOME: homedir };
  const captureEnvironment = async () =>
    ({ environment, complete: true, source: 'shell-environment' }) as const;
  const { signal } = new AbortController();
  const asked: string[] = [];
  const installing = installFromRegistry({ homedir, captureEnvironment }, signal, async (place) => {
    asked.push(place);
    throw new ActivationError('download');
  });
  await expect(installing).rejects.toThrow('download');
  expect(asked).toEqual(registry === PUBLIC ? [PUBLIC] : [registry, PUBLIC]);
});
