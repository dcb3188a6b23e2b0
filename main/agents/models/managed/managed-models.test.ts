/*
 * Plays the user, the agent and the cloud around the managed models, with a local cloud server and
 * the real proxy between them. A life is one account service and one model service over a data
 * folder; a second life over the same folder stands for a restart. Tests take a lease through
 * borrow and send completions with its key through say, as an agent would. What the cloud does
 * wrong is arranged on the cloud server before the call that should meet it.
 */
import path from 'node:path';
import { request as ask } from 'node:http';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { createFakeRuntime } from '#runtime/fake/fake-runtime.ts';
import type { ModelConnectionSnapshot } from '#shared/agents/models/model-connections.ts';
import { modelBindingRevision } from '#shared/agents/models/model-lease.ts';
import { modelRoute } from '#shared/agents/models/model-route.ts';
import { startCloudServer, type CloudServer } from '../../../../e2e/cloud-server.ts';
import { createCloudAuthService } from '../../../cloud/account/cloud-auth-service.ts';
import { createModelConnectionService } from '../connection-service.ts';
import { createConnectionStore } from '../connection-store.ts';
import { createModelCredentialStore } from '../credential-store.ts';
import { withManagedModels } from './with-managed-models.ts';

let cloud: CloudServer;

beforeEach(async () => {
  cloud = await startCloudServer();
  // Vitest runs a function that beforeEach returns once the test is over, so each test has a cloud
  // and a list of calls of its own.
  return () => cloud[Symbol.asyncDispose]();
});

function startLife(folder = makeTestFolder()) {
  const opened: string[] = [];
  const { secrets } = createFakeRuntime().runtime;
  const account = createCloudAuthService({
    configuration: { apiBase: cloud.apiBase, webOrigin: cloud.webOrigin },
    userDataPath: folder,
    secrets,
    t: (id) => id,
    // No browser opens: signIn takes the newest address from here and completes it at the cloud.
    openInBrowser: async (address) => void opened.push(address),
    revealWindow: async () => {},
    onSignInFailed: () => {},
  });
  const told: ModelConnectionSnapshot[] = [];
  const models = withManagedModels(
    account,
    (snapshot) => void told.push(snapshot),
    (onChanged) =>
      createModelConnectionService({
        store: createConnectionStore(path.join(folder, 'connections.json')),
        credentials: createModelCredentialStore(path.join(folder, 'credentials'), secrets),
        verifyModel: async () => {},
        onChanged,
      }),
  );
  onTestFinished(() => {
    models.dispose();
    account.dispose();
  });

  async function signIn(email = 'ada@example.test') {
    await account.startOAuth({ apiBase: cloud.apiBase });
    await cloud.signIn(opened.at(-1)!, email);
  }
  // No connection of the user's own is stored here, so the managed one comes first. For the same
  // reason catalog waits for the cloud before it answers.
  const findConnection = async () => (await models.catalog(null)).connections[0];
  async function borrow(expectedBindingRevision?: string) {
    const connection = (await findConnection())!;
    const onRevoke = vi.fn<() => void>();
    const route = modelRoute(connection.id, 'echo');
    const lease = await models.acquire({ route, scope: 'one', onRevoke, expectedBindingRevision });
    return { ...lease, ...lease.configuration, onRevoke, route };
  }
  return { account, models, told, folder, signIn, findConnection, borrow };
}

function say(baseUrl: string, key: string | null, { model = 'echo', headers = {} } = {}): Promise<Response> {
  return fetch(`${baseUrl}/chat/completions`, {
    method: 'POST',
    headers: { authorization: `Bearer ${key}`, ...headers },
    body: JSON.stringify({ model, messages: [{ role: 'user', content: 'Hello meadow' }] }),
  });
}

test('whoever signs in can work with the models of the cloud, without its key', async () => {
  const { account, models, told, signIn, findConnection, borrow } = startLife();
  expect(await findConnection()).toBeUndefined();
  await signIn();
  await expect.poll(() => told.at(-1)?.connections[0]?.models[0]?.name).toBe('Echo');
  // A Set drops repeats, so this fails if a revision is told twice: 1, 2, 2 would be compared with
  // 1, 2.
  expect(told.map(({ revision }) => revision)).toEqual([...new Set(told.map(({ revision }) => revision))]);

  const { baseUrl, apiKey, leaseId, route, onRevoke } = await borrow();
  expect(await (await say(baseUrl, apiKey)).text()).toContain('meadow');
  expect((await say(baseUrl, 'another')).status).toBe(401);
  expect((await say(baseUrl, apiKey, { model: 'other' })).status).toBe(400);
  expect((await say(baseUrl, apiKey, { headers: { origin: 'https://elsewhere.test' } })).status).toBe(403);
  // The agent's key belongs to the lease and not to the cloud session, so the same key must go on
  // working when the cloud's access has run out.
  cloud.expireAccess();
  expect(await (await say(baseUrl, apiKey)).text()).toContain('meadow');

  models.validate(leaseId, 'one', route);
  // Without a session the connection id becomes null, which revokes the leases. The managed side
  // then disowns the route, and the error expected from validate comes from the service of the
  // user's own connections.
  await account.clearSession();
  expect(onRevoke).toHaveBeenCalledOnce();
  expect((await say(baseUrl, apiKey)).status).toBe(401);
  expect(() => models.validate(leaseId, 'one', route)).toThrow('LEASE_REVOKED');
  expect(await findConnection()).toBeUndefined();
});

test('a conversation goes on after a restart, but not with the account of somebody else', async () => {
  const first = startLife();
  await first.signIn();
  const binding = modelBindingRevision((await first.borrow()).configuration);
  await first.account.flush();

  const second = startLife(first.folder);
  // Nobody signs in here: the session comes from the folder, and the same user at the same service
  // gives the same binding.
  expect((await second.borrow(binding)).selectedModelId).toBe('echo');
  await second.signIn('ben@example.test');
  // The route names the new user's connection, so it is the stored binding that is refused and not
  // the route.
  await expect(second.borrow(binding)).rejects.toThrow('MODEL_BINDING_CHANGED');
});

test('a cloud that is silent says so, and what it has told before still counts', async () => {
  const { models, signIn, findConnection } = startLife();
  cloud.fail({ call: 'GET /ai/catalog', page: 'Please accept our terms.' });
  await signIn();
  expect(await findConnection()).toMatchObject({ status: 'failed', errorCode: 'NETWORK_ERROR' });
  // A failed reading is due again at once, so this may already ask the cloud anew. The id is the
  // same whatever the cloud answers.
  const { id } = (await findConnection())!;
  await models.refresh({ id });
  cloud.fail({ call: 'GET /ai/catalog', cut: 'before' });
  const [connection] = (await models.refresh({ id })).connections;
  // A failed reading leaves the earlier models in place and sets only the error, which makes the
  // connection stale instead of failed.
  expect(connection).toMatchObject({ status: 'stale', models: [{ id: 'echo' }] });
});

test('whoever waits for a cloud that is silent gets its models once it answers', async () => {
  // Only setTimeout is faked: the retry waits until the test moves time on, while requests and
  // promises run as usual.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const { told, signIn, findConnection } = startLife();
  expect(await findConnection()).toBeUndefined();
  const expectStatus = (status: string) =>
    expect.poll(() => told.at(-1)?.connections[0]?.status).toBe(status);
  cloud.fail({ call: 'GET /ai/catalog', cut: 'before' });
  await signIn();
  await expectStatus('failed');
  // Exactly the pause before a retry. Nothing else asks the cloud from here on, so ready can only
  // come from that timer.
  vi.advanceTimersByTime(30_000);
  await expectStatus('ready');
});

test('an answer ends with its lease, and one that has not begun is refused', async () => {
  const { models, signIn, borrow } = startLife();
  await signIn();
  const { baseUrl, apiKey, leaseId } = await borrow();
  const { promise, resolve } = Promise.withResolvers<void>();
  cloud.fail({ call: 'POST /ai/chat/completions', until: promise });
  const waiting = say(baseUrl, apiKey);
  // Once the cloud has seen the call, the lease is surely marked as busy, and the next request
  // must be turned away.
  await vi.waitUntil(() => cloud.calls.includes('POST /ai/chat/completions'));
  expect((await say(baseUrl, apiKey)).status).toBe(429);
  models.release(leaseId, 'one');
  // No headers have gone out yet, so the ended lease can still be told as a status instead of a
  // broken connection.
  expect((await waiting).status).toBe(503);
  resolve();
  // The host must be the numeric address with its port. It is checked before the key, hence 403
  // although no key is sent.
  const named = ask(`${baseUrl}/chat/completions`, { method: 'POST', headers: { host: 'localhost' } }).end();
  const status = await new Promise(
    (done) => void named.once('response', (answer) => done(answer.statusCode)),
  );
  expect(status).toBe(403);
});
