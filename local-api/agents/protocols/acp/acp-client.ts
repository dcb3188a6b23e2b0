/*
 * Starts an agent program, greets it and gives back its connection with the protocol's calls laid
 * over it. What the agent sends comes in through receive: a record with an id is answered from the
 * caller's table, a session/update goes to onUpdate, and other notifications are dropped. What the
 * client asks goes out through request, which keeps in one map the name that worked for each
 * method. The caller gets nothing before the greeting has succeeded.
 */
import { codedError } from '#shared/coded-error.ts';
import { fieldsOf, listOf, type Fields } from '#shared/fields.ts';
import { redactSecretText } from '../../agent-events/redaction.ts';
import {
  AgentErrorResponse,
  expectGreeting,
  type AgentConnection,
} from '../../transports/agent-connection.ts';
import type { AgentPrograms } from '../../transports/agent-programs.ts';
import { jsonRpcDialect, METHOD_NOT_FOUND } from '../../transports/json-rpc-dialect.ts';

/*
 * The client's end of the Agent Client Protocol: JSON-RPC in lines. The agent asks too, for permission and for files, and
 * waits for each answer.
 */

const PROTOCOL_VERSION = 1;
const REFUSED = -32_000;
const INTERNAL_ERROR = -32_603;
const REQUEST_MS = 30_000;

/** As agents named them before the protocol was settled. */
const FORMER_NAMES = new Map([
  ['session/new', 'newSession'],
  ['session/load', 'loadSession'],
  ['session/resume', 'resumeSession'],
  ['session/list', 'listSessions'],
  ['session/fork', 'forkSession'],
  ['session/delete', 'deleteSession'],
  ['session/prompt', 'prompt'],
  ['session/set_model', 'setSessionModel'],
  ['session/set_mode', 'setSessionMode'],
  ['session/set_config_option', 'setSessionConfigOption'],
]);
/**
 * The other way round than above: from a former name in what the agent sends to the settled one,
 * so that the table of answers needs one spelling only. A name that is not here passes unchanged.
 */
const CURRENT_NAMES = new Map([
  ['sessionUpdate', 'session/update'],
  ['requestPermission', 'session/request_permission'],
  ['fs/readTextFile', 'fs/read_text_file'],
  ['fs/writeTextFile', 'fs/write_text_file'],
]);

/**
 * The dialect and onRecord are left out because startAcpClient sets both itself.
 */
interface AcpClientOptions extends Omit<Parameters<AgentPrograms['start']>[0], 'dialect' | 'onRecord'> {
  readonly appVersion: string;
  onUpdate(notification: Fields): void;
  /** By their names in the protocol. Whatever is not here is refused. */
  readonly answers: Readonly<Record<string, (params: Fields) => Promise<unknown>>>;
}

export interface AcpClient extends Omit<AgentConnection, 'request' | 'send'> {
  readonly agent: {
    readonly capabilities: Fields;
    readonly authMethods: readonly Fields[];
  };
  /** Under the agent's own name for it. A prompt may take as long as it likes. */
  request(method: string, params: object, options?: { readonly timeoutMs: number }): Promise<Fields>;
  notify(method: string, params: object): void;
}

export async function startAcpClient(
  { start }: AgentPrograms,
  { appVersion, onUpdate, answers, ...program }: AcpClientOptions,
): Promise<AcpClient> {
  const connection = start({ ...program, dialect: jsonRpcDialect('ACP'), onRecord: receive });
  // From a method's settled name to the one this agent has accepted. Filled only after a success,
  // so a failed call decides nothing.
  const names = new Map<string, string>();

  function receive(record: Fields): void {
    const { id, method, params } = record;
    const name = CURRENT_NAMES.get(String(method)) ?? String(method);
    // An agent's first request has the id 0.
    if ('id' in record) void answer(id, name, fieldsOf(params));
    else if (name === 'session/update') onUpdate(fieldsOf(params));
  }

  // Nobody awaits this, so a failing handler has to become an error reply here: the agent would
  // otherwise wait for good. A slow answer does not hold up the records after it.
  async function answer(id: unknown, name: string, params: Fields): Promise<void> {
    const reply = (content: object) => {
      // The handler may have taken long, and the connection may have closed meanwhile; the reply
      // is dropped then.
      if (connection.isOpen()) connection.send({ jsonrpc: '2.0', id, ...content });
    };
    // Own keys only: a method called "toString" would otherwise be found on the prototype and run.
    if (!Object.hasOwn(answers, name)) {
      reply({ error: { code: METHOD_NOT_FOUND, message: 'ACP client method is not supported.' } });
      return;
    }
    try {
      reply({ result: await answers[name]!(params) });
    } catch (error) {
      reply({ error: { code: INTERNAL_ERROR, message: redactSecretText(error) } });
    }
  }

  async function request(
    method: string,
    params: object,
    { timeoutMs } = { timeoutMs: REQUEST_MS },
  ): Promise<Fields> {
    const known = names.get(method);
    const former = FORMER_NAMES.get(method);
    try {
      // For an agent of the older kind, the first session/new fails as unknown, newSession is
      // tried and remembered, and the next session/new goes out as newSession at once.
      const result = await connection.request(known ?? method, params, { timeoutMs });
      names.set(method, known ?? method);
      return fieldsOf(result);
    } catch (error) {
      if (isSignedOut(error)) throw codedError('AUTHENTICATION_REQUIRED', error.reason);
      const isUnknown = error instanceof AgentErrorResponse && error.code === METHOD_NOT_FOUND;
      // Once a name has worked, "not found" is a real failure and no matter of spelling, so
      // nothing is sent twice.
      if (!isUnknown || known !== undefined || former === undefined) throw error;
      const result = await connection.request(former, params, { timeoutMs });
      names.set(method, former);
      return fieldsOf(result);
    }
  }

  const greeting = request('initialize', {
    protocolVersion: PROTOCOL_VERSION,
    clientInfo: { name: 'marrovek-desktop', title: 'MarroVek Desktop', version: appVersion },
    clientCapabilities: { fs: { readTextFile: true, writeTextFile: true } },
  });
  const { agentCapabilities, authMethods } = await expectGreeting(connection, greeting);
  return {
    ...connection,
    request,
    // Without an id, so no answer comes back.
    notify: (method, params) => connection.send({ jsonrpc: '2.0', method, params }),
    agent: {
      capabilities: fieldsOf(agentCapabilities),
      authMethods: listOf(authMethods).slice(0, 32).map(fieldsOf),
    },
  };
}

/** The code also stands for other failures. */
function isSignedOut(error: unknown): error is AgentErrorResponse {
  // Code and words must both fit: -32000 with "Authentication required" counts, the same code with
  // "Model overloaded" does not.
  return (
    error instanceof AgentErrorResponse && error.code === REFUSED && /authentication/i.test(error.reason)
  );
}
