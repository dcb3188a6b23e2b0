/*
 * Exercises the model connection service, from saving a server and its key to leasing a model,
 * against HTTP servers on the loopback address and real files in a test folder. open() builds one
 * life of the service; calling it again with the same folder shows what survives a restart. The
 * last two tests leave the service out and call readModelServer directly. Generations link the
 * steps of a test: editing or removing a known connection has to name the current one.
 */
import { randomUUID } from 'node:crypto';
import { readdir, readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { createFakeRuntime } from '#runtime/fake/fake-runtime.ts';
import { parseSaveRequest } from '#shared/agents/models/connection-requests.ts';
import type { ModelConnectionSnapshot } from '#shared/agents/models/model-connections.ts';
import type { VerifyModel } from '#shared/agents/models/model-lease.ts';
import { createModelConnectionService } from './connection-service.ts';
import { createConnectionStore } from './connection-store.ts';
import { createModelCredentialStore } from './credential-store.ts';
import { readModelServer } from './drivers/read-model-server.ts';
import { startTestProxy, startTestServer } from './test-model-servers.ts';

/**
 * The quote and the two backslashes, which String.raw keeps as typed, are characters that JSON has
 * to escape, so the key looks different inside a JSON text than in a header.
 */
const KEY = String.raw`sk-"meadow\\-0123456789`;

/** The application's model connections in a folder, over as many lives as a test wants. */
function open(
  folder = makeTestFolder(),
  {
    secretStore,
    verifyModel = async () => {},
  }: { secretStore?: string | null; verifyModel?: VerifyModel } = {},
) {
  const announced: ModelConnectionSnapshot[] = [];
  // Leaving secretStore out keeps the fake runtime's own default, whereas null is handed on as a
  // value; the keyring test needs the two told apart.
  const service = createModelConnectionService({
    store: createConnectionStore(path.join(folder, 'connections.json')),
    credentials: createModelCredentialStore(
      path.join(folder, 'credentials'),
      createFakeRuntime(secretStore === undefined ? {} : { secretStore }).runtime.secrets,
    ),
    verifyModel,
    onChanged: (snapshot) => announced.push(snapshot),
  });
  return { ...service, folder, announced };
}

function request(baseUrl: string, change: object = {}) {
  // The change is spread last and so wins over these defaults. The 8,192 returns in the Ollama
  // test as the window of a model whose details are missing.
  const server = { driver: 'openai-compatible', name: 'Server', auth: 'none', manualContextWindow: 8_192 };
  return parseSaveRequest({ ...server, baseUrl, ...change });
}

/** A server whose models can do all that agents need. */
function startStudio(port?: number) {
  const models = [
    { key: 'meadow-14b', type: 'llm', capabilities: { trained_for_tool_use: true } },
    { key: 'vectors', type: 'embedding' },
  ];
  return startTestServer({ '/api/v1/models': () => ({ models }) }, port);
}

const keyFiles = (folder: string) => readdir(path.join(folder, 'credentials')).catch(() => []);

test('a key reaches its server and whoever holds a lease, and lies nowhere in the clear', async () => {
  await using server = await startTestServer({
    '/v1/models': ({ headers }) =>
      headers.authorization === `Bearer ${KEY}` ? { data: [{ id: 'hedge-3b' }] } : 401,
  });
  const verifyModel = vi.fn<VerifyModel>(async () => {});
  const { folder, announced, ...service } = open(undefined, { verifyModel });
  const saved = await service.save(request(server.baseUrl, { auth: 'bearer', apiKey: KEY }));
  const { id, configGeneration } = saved.connections[0]!;
  expect(saved.connections[0]).toMatchObject({ status: 'ready', hasKey: true });

  const holder = { route: `${id}/hedge-3b`, scope: 'a', onRevoke() {}, expectedBindingRevision: undefined };
  // This server lists a bare id and says nothing of tools, and the lease is refused until verify
  // has run. The LM Studio model below states its tool use and is leased without that step.
  await expect(service.acquire(holder)).rejects.toThrow('MODEL_VERIFICATION_REQUIRED');
  await service.verify({ id, expectedGeneration: configGeneration, modelId: 'hedge-3b' });
  const { configuration } = await service.acquire(holder);
  expect(configuration).toMatchObject({ apiKey: KEY, selectedModelId: 'hedge-3b' });
  expect(verifyModel.mock.calls[0]![0].apiKey).toBe(KEY);

  expect(JSON.stringify([saved, announced])).not.toContain(KEY);
  const files = await readdir(folder, { recursive: true, withFileTypes: true });
  const texts = files
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => readFile(path.join(parentPath, name), 'utf8'));
  expect(texts).toHaveLength(2);
  expect((await Promise.all(texts)).join()).not.toContain(KEY);

  // All of it is there in the next life, and a key that a crash has left over is not.
  await writeFile(path.join(folder, `credentials/${randomUUID()}.json`), '{}');
  // The second life gets the lease without verifying again, so the verification was stored along
  // with the key. The file written above belongs to no connection and is gone afterwards.
  const next = open(folder);
  expect((await next.acquire(holder)).configuration.apiKey).toBe(KEY);
  expect(await keyFiles(folder)).toHaveLength(1);
});

test('whoever works with a connection ends when it changes in what matters, and only then', async () => {
  await using server = await startStudio();
  await using other = await startStudio();
  const { folder, ...service } = open();
  const first = { driver: 'lm-studio', auth: 'bearer', apiKey: KEY };
  const { connections } = await service.save(request(server.baseUrl, first));
  const { id } = connections[0]!;
  const route = `${id}/meadow-14b`;
  // A holder whose cleanup fails: the leases' revoke waits with allSettled and answers false for
  // it, and the save that moves the connection reports RUNTIME_CLEANUP_FAILED.
  const onRevoke = vi.fn(async () => {
    throw new Error('It does not end.');
  });
  const { leaseId } = await service.acquire({
    route,
    scope: 'a',
    onRevoke,
    expectedBindingRevision: undefined,
  });
  expect(() => service.validate(leaseId, 'b', route)).toThrow('LEASE_REVOKED');

  const edited = { ...first, apiKey: undefined, id };
  // A rename takes the generation from 1 to 2 and leaves the lease alone; validate passes by not
  // throwing.
  await service.save(request(server.baseUrl, { ...edited, expectedGeneration: 1, name: 'Study' }));
  service.validate(leaseId, 'a', route);

  const moved = { ...edited, expectedGeneration: 2 };
  // A new address needs the key entered again, so a stored key does not go to another server
  // unasked. The outdated generation 1 is reported instead of the missing key, which shows that it
  // is checked first.
  await expect(service.save(request(other.baseUrl, moved))).rejects.toThrow('KEY_CONFIRMATION_REQUIRED');
  await expect(service.save(request(other.baseUrl, { ...moved, expectedGeneration: 1 }))).rejects.toThrow(
    'CONFIGURATION_CONFLICT',
  );
  expect(onRevoke).not.toHaveBeenCalled();
  // The save rejects, yet it has taken effect: the lease is over, and the removal below has to
  // name generation 3, after 1 for the first save and 2 for the rename.
  await expect(service.save(request(other.baseUrl, { ...moved, apiKey: `${KEY}-2` }))).rejects.toThrow(
    'RUNTIME_CLEANUP_FAILED',
  );
  expect(() => service.validate(leaseId, 'a', route)).toThrow('LEASE_REVOKED');
  const again = { route, scope: 'a', onRevoke() {}, expectedBindingRevision: `${id}:1` };
  await expect(service.acquire(again)).rejects.toThrow('MODEL_BINDING_CHANGED');
  expect(await keyFiles(folder)).toHaveLength(1);

  await service.remove({ id, expectedGeneration: 3 });
  expect(await keyFiles(folder)).toEqual([]);
});

test('a server that starts later is found, and a silent one keeps nobody waiting', async () => {
  await using silent = await startTestServer({ '/v1/models': () => undefined });
  // Started and ended at once, this server yields an address with a port where nobody listens,
  // which the late one takes over below.
  const early = await startStudio();
  await early[Symbol.asyncDispose]();
  const service = open();
  // Left pending on purpose: the silent server never answers, and the next save has to finish
  // meanwhile.
  const asked = service.save(request(silent.baseUrl));
  const { connections } = await service.save(request(early.baseUrl, { driver: 'lm-studio' }));
  const { id } = connections.at(-1)!;
  const holder = { route: `${id}/meadow-14b`, scope: 'a', onRevoke() {}, expectedBindingRevision: undefined };
  await expect(service.acquire(holder)).rejects.toThrow('CATALOG_UNAVAILABLE');

  await using late = await startStudio(early.port);
  const known = await service.catalog(null);
  // One connection still waits for the silent server while the other has been asked again and is
  // ready; the catalogue comes without waiting for the first.
  expect(known.connections.map(({ status }) => status)).toEqual(['refreshing', 'ready']);
  expect((await service.acquire(holder)).configuration.baseUrl).toBe(late.baseUrl);
  expect((await asked).connections[0]).toMatchObject({ status: 'failed', errorCode: 'TIMEOUT' });
});

test('what is readable in a damaged file is used, and no key is deleted', async () => {
  await using server = await startStudio();
  const { folder, ...service } = open();
  const keyed = { driver: 'lm-studio', auth: 'bearer', apiKey: KEY };
  await service.save(request(server.baseUrl, keyed));
  await service.save(request(server.baseUrl, { ...keyed, name: 'Other' }));
  const file = path.join(folder, 'connections.json');
  const stored = JSON.parse(await readFile(file, 'utf8')) as { connections: { driver: string }[] };
  // An entry with an unknown driver is left out of the list but written back unchanged by the next
  // save, so a version that knows the driver can still find it.
  stored.connections[0]!.driver = 'of-next-year';
  await writeFile(file, JSON.stringify(stored));

  const second = open(folder);
  const { connections } = await second.read();
  expect(connections.map(({ name }) => name)).toEqual(['Other']);
  await second.save(request(server.baseUrl));
  expect(JSON.parse(await readFile(file, 'utf8')).connections).toContainEqual(stored.connections[0]);

  // Cut off in the middle, the file yields no connections. The save then writes one that names
  // neither key, and yet the next start keeps both key files, unlike the leftover in the first
  // test, where the file had stayed readable.
  await writeFile(file, '{"schemaVersion":1,"conn');
  expect((await open(folder).read()).connections).toEqual([]);
  const third = open(folder);
  await third.save(request(server.baseUrl));
  await open(folder).read();
  expect(await keyFiles(folder)).toHaveLength(2);
});

test.each([null, 'basic_text'])(
  'without a keyring (%s) no key is stored, and other servers work',
  async (secretStore) => {
    await using server = await startStudio();
    const { folder, ...service } = open(undefined, { secretStore });
    const keyed = request(server.baseUrl, { auth: 'bearer', apiKey: KEY });
    await expect(service.save(keyed)).rejects.toThrow('SECURE_STORAGE_UNAVAILABLE');
    expect(await keyFiles(folder)).toEqual([]);
    const { connections } = await service.save(request(server.baseUrl, { driver: 'lm-studio' }));
    expect(connections[0]!.status).toBe('ready');
  },
);

test('the models of Ollama, also of one whose details do not come', async () => {
  const models = Array.from({ length: 3 }, (_, index) => ({ name: `model-${index}` }));
  await using server = await startTestServer({
    '/api/tags': () => ({ models }),
    '/api/ps': () => ({ models: [{ name: 'model-1', context_length: 4_096 }] }),
    '/api/show': (() => {
      let shown = 0;
      return () => {
        shown += 1;
        if (shown === 3) return 500;
        return { capabilities: ['completion', 'tools'], model_info: { 'meadow.context_length': 6_000 } };
      };
    })(),
  });
  const { connections } = await open().save(request(server.baseUrl, { driver: 'ollama' }));
  const { status, complete, models: known } = connections[0]!;
  expect([status, complete]).toEqual(['ready', true]);
  // model-0 has the 6,000 of its details, model-1 the 4,096 with which it is loaded rather than
  // 6,000, and model-2, whose details fail, the manual 8,192. Missing details leave tool use
  // unknown, not unsupported.
  expect(known.map(({ contextWindow }) => contextWindow)).toEqual([6_000, 4_096, 8_192]);
  const tools = known.map(({ capabilities }) => capabilities.tools);
  expect(tools.toSorted()).toEqual(['supported', 'supported', 'unknown']);
});

test('an agent learns how much Ollama really gives a model, which it tells once that is loaded', async () => {
  let isLoaded = false;
  await using server = await startTestServer({
    '/api/tags': () => ({ models: [{ name: 'meadow' }] }),
    '/api/ps': () => ({ models: isLoaded ? [{ name: 'meadow', context_length: 4_096 }] : [] }),
    '/api/show': () => ({ capabilities: ['completion', 'tools'] }),
    '/api/generate': () => {
      // Loading is what makes /api/ps list the model. The details name no window, so the 4,096 can
      // only reach the lease if acquiring loads the model and asks again.
      isLoaded = true;
      return {};
    },
  });
  const service = open();
  const { connections } = await service.save(request(server.baseUrl, { driver: 'ollama' }));
  const route = `${connections[0]!.id}/meadow`;
  const holder = { route, scope: 'a', onRevoke() {}, expectedBindingRevision: undefined };
  expect((await service.acquire(holder)).configuration.models[0]!.contextWindow).toBe(4_096);
});

// A number is sent as a status, a text as it stands and a record as JSON. The last answer is valid
// JSON of 2,097,154 bytes, two quotes around 2,097,152 letters, so it is refused for its size and
// not its syntax.
test.each([
  ['a redirect', () => 302, 'REDIRECT_REJECTED'],
  ['its own failure', () => 500, 'ENDPOINT_ERROR'],
  ['a page', () => '<html>', 'INVALID_RESPONSE'],
  ['the key', () => ({ error: KEY }), 'INVALID_RESPONSE'],
  ['too much', () => JSON.stringify('a'.repeat(2 * 1_024 * 1_024)), 'RESPONSE_TOO_LARGE'],
])('a server that answers %s is refused', async (_, answer, code) => {
  await using server = await startTestServer({ '/v1/models': answer, '/elsewhere': () => ({}) });
  const { signal } = new AbortController();
  const reading = readModelServer(`${server.baseUrl}/models`, { apiKey: KEY, signal });
  await expect(reading).rejects.toThrow(`Model connection: ${code}`);
  // The target of the redirect exists and would answer, so a second request would show that it had
  // been followed.
  expect(server.requests).toHaveLength(1);
});

test('a server elsewhere is reached through the proxy of the user', async () => {
  const { wanted, address } = await startTestProxy();
  const { signal } = new AbortController();
  const readEnvironment = async () => ({ HTTPS_PROXY: address });
  const reading = readModelServer('https://models.test/v1/models', { apiKey: KEY, signal, readEnvironment });
  // The proxy answers 502, so the reading has to fail; what counts is the CONNECT target that it
  // noted, with 443 as the default port of https.
  await expect(reading).rejects.toThrow('NETWORK_ERROR');
  expect(wanted).toEqual(['models.test:443']);
});
