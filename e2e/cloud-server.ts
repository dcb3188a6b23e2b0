/**
 * A stand-in for the cloud service, for tests and for looking at the application by hand. It keeps everything in memory and
 * in one folder, asks for no password, and answers this computer alone. Its repositories have a host of their own, on the
 * next port. It is never part of the application.
 *
 *     node cloud-server.ts [PORT]
 */
import { createHash } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { createAccounts, type Account } from './cloud-server/accounts.ts';
import { createAutomations } from './cloud-server/automations.ts';
import { findRoute, Refusal, type Call, type Routes } from './cloud-server/calls.ts';
import { createFailures, type Failure } from './cloud-server/failures.ts';
import { createOrganizations, type Role } from './cloud-server/organizations.ts';
import { createProjects } from './cloud-server/projects.ts';
import { createRepositories } from './cloud-server/repositories.ts';

export interface CloudServer extends AsyncDisposable {
  readonly apiBase: string;
  readonly webOrigin: string;
  /** Tells the application where all of it is. */
  readonly environment: Readonly<Record<string, string>>;
  /** The method and path of each call so far. */
  readonly calls: readonly string[];
  /** Makes a later call go wrong. */
  fail(failure: Failure): void;
  /** Stands in for the browser and its user; null refuses. Answers the page that the application shows at the end. */
  signIn(loginUrl: string, email: string | null): Promise<Response>;
  expireAccess(): void;
  endSessions(): void;
  setRole(organizationId: string, email: string, role: Role | null): void;
}

interface CloudServerOptions {
  /**
   * With 0 the system picks a free port for each host; with any other number, the repositories get
   * the next one.
   */
  readonly port?: number;
  /** How long an access token is valid. */
  readonly accessSeconds?: number;
}

/** A request to one of the two hosts, with what was ordered to go wrong in its answer. */
interface Exchange {
  readonly request: IncomingMessage;
  readonly response: ServerResponse;
  readonly url: URL;
  /** Its method, and its path below the API. */
  readonly called: string;
  readonly failure: Failure | null;
}

/**
 * Paths outside this prefix on the first host are answered as web pages, without any access token.
 */
const API = '/api/v1';
/** Whoever signs in, or comes with a key, has no access token yet. */
const OPEN_TO_ALL = /^\/(?:auth\/(?!initialize)|ai\/catalog$|ap-fs\/)/;
/**
 * Calls that match OPEN_TO_ALL share this account, and therefore share one space of idempotency
 * keys.
 */
const NOBODY: Account = { id: '', email: '' };
const MODELS = [{ id: 'echo', name: 'Echo', context_window: 128_000 }];

export async function startCloudServer({
  port = 0,
  accessSeconds = 3600,
}: CloudServerOptions = {}): Promise<CloudServer> {
  const folder = mkdtempSync(path.join(tmpdir(), 'test-cloud-'));
  // The same array is handed out to the caller, who therefore sees later calls appear in it.
  const calls: string[] = [];
  const failures = createFailures();
  // The origins are passed as functions because the ports are known only once both servers listen.
  // Calling one during this setup would throw, since the constants have no value yet.
  const accounts = createAccounts(() => webOrigin, accessSeconds);
  const repositories = createRepositories(folder);
  const organizations = createOrganizations();
  const projects = createProjects(accounts, organizations, repositories, () => gitOrigin);
  const automations = createAutomations(projects, () => webOrigin);
  /** By account, call and key. A repeated change answers as it did the first time. */
  const answered = new Map<string, { readonly content: string; readonly answer: Promise<unknown> }>();

  // Keys are a method and a path below the API. Where two groups held the same key, the later one
  // would win.
  const routes: Routes = {
    ...accounts.routes,
    ...organizations.routes,
    ...projects.routes,
    ...automations.routes,
    'GET /ai/catalog': () => ({ models: MODELS }),
  };

  // Both hosts enter here. An ordered failure is applied in a fixed order: the waits first, then a
  // cut, a redirect, a page or a status, and the first of these ends the call. With delayMs 50 and
  // status 503, the caller waits 50 ms and is then refused, and nothing has been done. The other
  // cuts are left to the serve function.
  async function receive(
    request: IncomingMessage,
    response: ServerResponse,
    serve: (exchange: Exchange) => Promise<void>,
  ): Promise<void> {
    // The request line holds only a path, so webOrigin merely completes the URL. For the
    // repositories' host too, only path and query mean anything.
    const url = new URL(request.url ?? '/', webOrigin);
    // For example, POST /api/v1/projects becomes "POST /projects"; repository paths lack the
    // prefix and stay as they are.
    const called = `${request.method} ${url.pathname.replace(API, '')}`;
    // Control calls leave before the record and the failures, so they neither show up in the calls
    // nor use up an ordered failure.
    if (url.pathname.startsWith('/control/')) return control(request, response, url);
    calls.push(called + url.search);

    // The query counts in the match, so a failure for git-receive-pack also hits the opening GET
    // of a push, which names it only in ?service=.
    const failure = failures.take(called + url.search);
    // Without ref: false, a long delay would keep the process alive after everything else has
    // ended.
    if (failure?.delayMs) await delay(failure.delayMs, undefined, { ref: false });
    await failure?.until;
    if (failure?.cut === 'before') return void request.socket.destroy();
    if (failure?.redirect) return void response.writeHead(307, { location: failure.redirect }).end();
    if (failure?.page) return sendPage(response, failure.page, failure.status);
    if (failure?.status)
      throw new Refusal(failure.status, failure.code ?? 'test_failure', 'This failure was ordered.');
    return serve({ request, response, url, called, failure });
  }

  async function serveApi({ request, response, url, called, failure }: Exchange): Promise<void> {
    if (!url.pathname.startsWith(`${API}/`)) return serveWeb(request, response, url);
    const text = await readBody(request);
    // This answer is a stream and not one JSON value, so it bypasses the routes, the idempotency
    // keys and the cut after the work.
    if (called === 'POST /ai/chat/completions') return answerModel(request, response, text);
    const answer = await answerCall(called, url, request, text);
    // The change is made and its answer remembered by now, so a caller who repeats it with the
    // same key gets that answer and no second change.
    if (failure?.cut === 'after') return void request.socket.destroy();
    // JSON leaves out undefined, so a route that returns nothing has to become null for data to be
    // present.
    sendJson(response, 200, { data: answer ?? null });
  }

  async function answerCall(
    called: string,
    url: URL,
    { headers }: IncomingMessage,
    text: string,
  ): Promise<unknown> {
    const [method, apiPath] = called.split(' ') as [string, string];
    const route = findRoute(routes, method, apiPath);
    if (!route) throw new Refusal(404, 'not_found', `There is no ${called}.`);
    // The body is parsed before the account is checked, so a malformed body gives 400 even when
    // the token is missing.
    const call: Call = {
      url,
      headers,
      body: parseBody(text),
      account: OPEN_TO_ALL.test(apiPath) ? NOBODY : accounts.authenticate(headers.authorization),
    };
    const key = headers['idempotency-key'];
    if (!key) return route(call);

    // Sent twice with one key and one body, a change runs its route once; the same key with
    // another body gets 409.
    const name = `${call.account.id} ${called} ${String(key)}`;
    const content = createHash('sha256').update(text).digest('hex');
    const earlier = answered.get(name);
    if (earlier && earlier.content !== content) {
      throw new Refusal(409, 'idempotency_key_reused', 'The same key came with another body.');
    }
    // The promise is kept, not its result, so a repeat that arrives while the first is still
    // running shares it. A route that throws at once leaves nothing behind in the map.
    const answer = earlier?.answer ?? Promise.resolve(route(call));
    answered.set(name, { content, answer });
    answer.catch(() => answered.delete(name)); // a refused change may be tried again
    return answer;
  }

  async function serveGit({ request, response, url, failure }: Exchange): Promise<void> {
    // For example, /git/p1/scopes/s2.git/info/refs gives project p1, scope s2 and service
    // info/refs; without the scopes part, scopeId is undefined.
    const [, projectId = '', scopeId, service = ''] =
      /^\/git\/([\w-]+)(?:\/scopes\/([\w-]+))?\.git\/(.+)$/.exec(url.pathname) ?? [];
    // A push names git-receive-pack in the query of its first request and in the path of its
    // second, so the whole address is searched.
    const isPush = url.href.includes('git-receive-pack');
    const area = projects.authorizeGit({ projectId, scopeId }, request.headers.authorization, isPush);
    const call = { projectId, area, service, search: url.search };
    await repositories.serve(request, response, call, failure);
  }

  /** The pages that the application opens in the browser. */
  async function serveWeb(request: IncomingMessage, response: ServerResponse, url: URL): Promise<void> {
    const state = url.searchParams.get('request');
    if (url.pathname === '/login' && request.method === 'POST') {
      const email = new URLSearchParams(await readBody(request)).get('email');
      // After a 303 the client goes on with GET, so the form is not posted again. A form without
      // an email passes null, which means refusal.
      return void response.writeHead(303, { location: accounts.finishSignIn(state, email) }).end();
    }
    if (url.pathname === '/login') return sendPage(response, accounts.signInPage(state));
    const [, provider] = /^\/connect\/([\w-]+)$/.exec(url.pathname) ?? [];
    // Merely opening the page counts as the user's consent.
    if (provider) automations.connect(provider);
    sendPage(
      response,
      provider ? '<h1>Connected</h1>' : '<h1>Marrovek test server</h1><p>This page is not made.</p>',
    );
  }

  /** Answers with the last message, a word at a time. */
  async function answerModel(
    request: IncomingMessage,
    response: ServerResponse,
    text: string,
  ): Promise<void> {
    accounts.authenticate(request.headers.authorization);
    const { model, messages } = JSON.parse(text);
    const last = messages.at(-1)?.content;
    // The content is either a text or a list of parts; parts without text, such as images, add
    // nothing.
    const said =
      typeof last === 'string'
        ? last
        : (last?.map((part: { text?: string }) => part.text ?? '').join('') ?? '');
    const chunk = (delta: object, reason: string | null = null) =>
      `data: ${JSON.stringify({ id: 'echo', object: 'chat.completion.chunk', model, choices: [{ index: 0, delta, finish_reason: reason }] })}\n\n`;
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    // Each word keeps the space after it, so the pieces join up again: "Two rows." is sent as "Two
    // " and "rows.". An empty text sends no words, only the end.
    for (const word of said.match(/\S+\s*/g) ?? []) {
      response.write(chunk({ role: 'assistant', content: word }));
      await delay(5);
    }
    // A reader of this format expects a last chunk with a finish reason, and then the [DONE] line.
    response.end(`${chunk({}, 'stop')}data: [DONE]\n\n`);
  }

  /** For whoever tries the application by hand, or from another process. */
  async function control(
    request: IncomingMessage,
    response: ServerResponse,
    { pathname }: URL,
  ): Promise<void> {
    const given = parseBody(await readBody(request));
    if (pathname === '/control/calls') return sendJson(response, 200, calls);
    if (pathname === '/control/fail') failures.add(given as unknown as Failure);
    else if (pathname === '/control/well') failures.clear();
    else if (pathname === '/control/expire-access') accounts.expireAccess();
    else if (pathname === '/control/end-sessions') accounts.endSessions();
    else if (pathname === '/control/role')
      setRole(String(given['organization']), String(given['email']), given['role'] as Role);
    else throw new Refusal(404, 'not_found', 'There is no such control.');
    sendJson(response, 200, { ok: true });
  }

  function setRole(organizationId: string, email: string, role: Role | null): void {
    organizations.setRole(organizationId, accounts.find(email), role);
  }

  async function listen(on: number, serve: (exchange: Exchange) => Promise<void>): Promise<Server> {
    const server = createServer((request, response) => {
      receive(request, response, serve).catch((error: unknown) => {
        // Once a stream has begun, its status can no longer change, so breaking the connection is
        // the only way to show the error.
        if (response.headersSent) return void response.destroy();
        const known = error instanceof Refusal ? error : new Refusal(500, 'test_server_fault', String(error));
        // Git looks for credentials and tries again only when a 401 comes with such a challenge.
        if (known.status === 401) response.setHeader('www-authenticate', 'Basic realm="Test cloud"');
        sendJson(response, known.status, { detail: { code: known.code, message: known.message } });
      });
    });
    await new Promise<void>((resolve, reject) => {
      // A port that is taken emits error instead of listening, which rejects the start rather than
      // leaving it waiting.
      server.once('error', reject).listen(on, '127.0.0.1', resolve);
    });
    return server;
  }
  // The && keeps 0 as 0, so both ports are free choices; 4400 gives 4401 for the repositories.
  const servers = [await listen(port, serveApi), await listen(port && port + 1, serveGit)] as const;
  const [webOrigin, gitOrigin] = [originOf(servers[0]), originOf(servers[1])];

  return Object.freeze({
    apiBase: webOrigin + API,
    webOrigin,
    environment: {
      DESKTOP_CLOUD_API_URL: webOrigin + API,
      DESKTOP_CLOUD_WEB_URL: webOrigin,
      DESKTOP_CLOUD_GIT_ORIGIN: gitOrigin,
    },
    calls,
    fail: failures.add,
    // Fetch follows the redirect by itself, so the response is that of the last page and not the
    // 303.
    signIn: (loginUrl: string, email: string | null) =>
      fetch(loginUrl, {
        method: 'POST',
        body: new URLSearchParams(email === null ? { refuse: '1' } : { email }),
      }),
    expireAccess: accounts.expireAccess,
    endSessions: accounts.endSessions,
    setRole,
    async [Symbol.asyncDispose]() {
      // close() waits for open connections, so these are ended first. The folder goes last, when
      // both servers have stopped.
      for (const server of servers) server.closeAllConnections();
      await Promise.all(servers.map((server) => new Promise((resolve) => void server.close(resolve))));
      rmSync(folder, { recursive: true, force: true });
    },
  });
}

function originOf(server: Server): string {
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

async function readBody(request: IncomingMessage): Promise<string> {
  const parts: Buffer[] = [];
  for await (const part of request) parts.push(part as Buffer);
  // Joined before decoding, because a character of several bytes may be split between two parts.
  return Buffer.concat(parts).toString();
}

function parseBody(text: string): Readonly<Record<string, unknown>> {
  // Calls such as GET come without a body and count as an empty object.
  if (text === '') return {};
  try {
    const value: unknown = JSON.parse(text);
    if (typeof value === 'object' && value !== null) return value as Record<string, unknown>;
  } catch {
    // refused below
  }
  // Reached by broken JSON and also by valid values such as 5 or null.
  throw new Refusal(400, 'body_invalid', 'The body is no JSON object.');
}

function sendJson(response: ServerResponse, status: number, value: unknown): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value));
}

function sendPage(response: ServerResponse, content: string, status = 200): void {
  const page = `<!doctype html><meta charset="utf-8"><title>Marrovek test server</title><main>${content}</main>`;
  response.writeHead(status, { 'content-type': 'text/html; charset=utf-8' }).end(page);
}

if (import.meta.main) {
  const server = await startCloudServer({ port: Number(process.argv[2] ?? 4400) });
  // Printed as NAME=value, ready to be set for an application that is started by hand.
  for (const [name, value] of Object.entries(server.environment)) console.log(`${name}=${value}`);
  // The handler works once, so a second Ctrl+C ends the process at once if closing hangs.
  process.once('SIGINT', () => void server[Symbol.asyncDispose]().then(() => process.exit()));
}
