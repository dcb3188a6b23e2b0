import { existsSync } from 'node:fs';
import path from 'node:path';
import type { BashToolOptions } from '@earendil-works/pi-coding-agent';
import { isSameOrInsidePath } from '../../../../files/path-policy.ts';
import { inheritEnvironment } from '../worker-environment.ts';
import { sdk } from './agent-sdk.ts';

/**
 * What the model can use. The SDK searches with programs of the user, which not every machine has. They run unasked, so
 * from here on none is found in the project.
 */
export function prepareTools(workspaceRoot: string) {
  const env = inheritEnvironment(process.env); // without what this program was told itself
  const folders = (env['PATH'] ?? '')
    .split(path.delimiter)
    .filter((folder) => path.isAbsolute(folder) && !isSameOrInsidePath(workspaceRoot, folder));
  process.env['PATH'] = folders.join(path.delimiter);
  const has = (name: string) =>
    folders.some((folder) => [name, `${name}.exe`].some((file) => existsSync(path.join(folder, file))));

  const options: BashToolOptions = {
    exposeSessionEnvironment: false,
    spawnHook: (context) => ({ ...context, env }),
  };
  const shells = [
    sdk.defineTool(sdk.createBashToolDefinition(workspaceRoot, options)),
    ...(process.platform === 'win32'
      ? [sdk.defineTool(sdk.createPowerShellToolDefinition(workspaceRoot, options))]
      : []),
  ];
  return {
    tools: [
      'read',
      'ls',
      'edit',
      'write',
      ...shells.map(({ name }) => name),
      ...(has('rg') ? ['grep'] : []),
      ...(has('fd') || has('fdfind') ? ['find'] : []),
    ],
    customTools: shells,
  };
}
