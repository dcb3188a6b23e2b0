/*
 * Runs updateCloudScope against a fake request that answers the list of agents and records each
 * change sent. Each case gives the new mode, the agent's rights before, the order of the two
 * requests and the rights after, so both order and result are held.
 */
import { expect, test } from 'vitest';
import { CLOUD_PROJECT_ANSWERS } from '../../fixtures/cloud-samples.ts';
import { parseCloudScopes } from '../answers/cloud-records.ts';
import { updateCloudScope } from './access-requests.ts';

const [endpoint] = CLOUD_PROJECT_ANSWERS['GET /projects/project-1/mcp-endpoints'];
const scopes = parseCloudScopes(CLOUD_PROJECT_ANSWERS['GET /projects/project-1/scopes']);
const folder = scopes.find(({ id }) => id === 'plans')!;
const agent = 'PATCH /mcp/endpoints/mcp-1';
const scope = 'PATCH /projects/project-1/scopes/plans';

// Narrowing makes the folder and what lies below it read-only and leaves Site alone; opening frees
// just the folder's own entry, so Plans/2026 stays read-only.
test.each([
  ['r', [false, false, false], [agent, scope], [true, true, false]],
  ['rw', [true, true, true], [scope, agent], [false, true, true]],
] as const)('an agent follows its folder to "%s"', async (max_mode, before, order, after) => {
  const accessesWith = (readonly: readonly boolean[]) =>
    ['Plans', 'Plans/2026', 'Site'].map((path, index) => ({
      path,
      json_path: 'a.b',
      readonly: readonly[index],
    }));
  const calls: string[] = [];
  const bodies: unknown[] = [];
  const request = async (path: string, call?: { readonly method?: string; readonly body?: object }) => {
    if (!call?.method) return [{ ...endpoint, accesses: accessesWith(before) }];
    calls.push(`${call.method} ${path}`);
    bodies.push(call.body);
    return {};
  };
  // No agents here: the one that is changed must come from the fresh list.
  const records = { scopes, connectors: [], mcpEndpoints: [], repositoryUrl: '', apiBaseUrl: '' };
  await updateCloudScope(request, folder, { max_mode }, records);
  expect(calls).toEqual(order);
  expect(bodies).toContainEqual({ accesses: accessesWith(after) });
});
