/*
 * Feeds manifests through parseAppPreviewManifest as JSON text, so parsing, normalizing and the
 * wording of refusals are tested together. Accepted manifests are compared with their normalized
 * form. Refused ones are matched by a piece of the error message, so a changed message in the
 * parser must be changed here too.
 */
import { expect, test } from 'vitest';
import { parseAppPreviewManifest } from './app-preview-manifest.ts';

/**
 * The given fields are spread last, so a case can override the valid type and version, as
 * `version: 2` does below.
 */
const parse = (fields: object) =>
  parseAppPreviewManifest(JSON.stringify({ type: 'marrovek.app', version: 1, ...fields }), {
    appPath: 'web/Shop.MarroVekApp',
  });
/**
 * The single quotes keep `${port}` as literal text. The cases spread this launch and replace one
 * part of it.
 */
const server = { kind: 'local-server', command: [' npm ', 'start'], url: 'http://localhost:${port}/' };

test('an app that is not set up has the name of its file', () => {
  expect(parse({ version: '1', name: ' ' })).toEqual({
    id: null,
    name: 'Shop',
    type: 'marrovek.app',
    version: 1,
    launch: null,
    permissions: { workspace: [] },
  });
});

// The expected objects list only part of the result, which toMatchObject allows. The path
// `./web\src/..` becomes `web/src/..` and then `web`.
test.each([
  [server, { command: ['npm', 'start'], cwd: '.', env: {}, health: { path: '/', expectStatus: 200 } }],
  [
    {
      ...server,
      cwd: String.raw`./web\src/..`,
      env: { my_var: ' ${port}' },
      health: { expectStatus: '204' },
    },
    { cwd: 'web', env: { my_var: ' ${port}' }, health: { path: '/', expectStatus: 204 } },
  ],
  [{ kind: 'static-file', path: './site//index.html' }, { path: 'site/index.html' }],
  [{ kind: 'existing-url', url: ' http://localhost:3000 ' }, { url: 'http://localhost:3000/' }],
])('%j can be run', (launch, normalized) => {
  expect(parse({ launch }).launch).toMatchObject(normalized);
});

// toThrow with a string looks for it anywhere in the message, so some of the cases give only a
// fragment.
test.each([
  [{ version: 2 }, 'Unsupported MarroVek App manifest version.'],
  [{ zeta: 1, alpha: 1 }, 'App manifest contains unsupported fields: alpha, zeta.'],
  [{ permissions: { workspace: ['run'] } }, 'Unsupported app preview workspace permission: run'],
  [{ launch: { kind: 'shell' } }, 'Unsupported app preview launch kind.'],
  [{ launch: { ...server, command: [] } }, 'App preview command must be a non-empty array.'],
  [{ launch: { ...server, url: 'http://localhost:3000/' } }, 'App preview URL must include ${port}.'],
  [{ launch: { ...server, command: ['${home}/run'] } }, 'command uses unsupported variable ${home}.'],
  [{ launch: { ...server, cwd: String.raw`..\shared` } }, 'App preview cwd must stay inside the workspace.'],
  [{ launch: { ...server, cwd: String.raw`C:\work` } }, 'App preview cwd must be a relative path.'],
  [{ launch: { ...server, env: { '1PATH': '' } } }, 'Invalid app preview env key: 1PATH'],
  [{ launch: { ...server, health: { expectStatus: 99 } } }, 'App preview expected health status is invalid.'],
  [{ launch: { kind: 'static-file', path: 'docs/..' } }, 'App preview HTML file must point to a file.'],
  [{ launch: { kind: 'existing-url', url: 'localhost' } }, 'must be a valid HTTP or HTTPS URL.'],
  [{ launch: { kind: 'existing-url', url: 'http://me@localhost' } }, 'must be a credential-free HTTP'],
])('%j is refused', (fields, message) => {
  expect(() => parse(fields)).toThrow(message);
});

test('a damaged file says what is wrong with it', () => {
  // The text after this prefix comes from the JavaScript engine and is therefore left open.
  expect(() => parseAppPreviewManifest('{')).toThrow('App manifest is not valid JSON. ');
});
