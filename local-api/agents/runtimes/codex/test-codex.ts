import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { onTestFinished } from 'vitest';
import { parseFields, type Fields } from '#shared/fields.ts';
import { makeTestFolder } from '../../../test-folder.ts';
import { foundProgram } from '../../test-conversation.ts';

/** Where this computer has Codex; null where it has none. */
export const codexProgram =
  (process.env['PATH'] ?? '')
    .split(path.delimiter)
    .map((folder) => path.join(folder, 'codex'))
    .find((file) => existsSync(file)) ?? null;

export interface CodexModelAnswer {
  readonly text?: string;
  readonly command?: string;
  /** It asks to run the command outside of Codex's sandbox. */
  readonly isEscalated?: boolean;
  /** Between two words. */
  readonly pauseMs?: number;
}

/** For tests: the real Codex with a model on this machine, and an empty project. */
export async function prepareCodex(answer: (index: number, request: Fields) => CodexModelAnswer) {
  const home = makeTestFolder();
  const requests: Fields[] = [];
  const server = createServer((incoming, response) => void respond(incoming, response));

  async function respond(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const request = parseFields(Buffer.concat(await incoming.toArray()).toString('utf8'));
    if (!request || !incoming.url?.endsWith('/responses')) {
      response.writeHead(404).end('{}');
      return;
    }
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    const said = answer(requests.push(request) - 1, request);
    for await (const event of eventsOf(said, requests.length)) {
      response.write(`event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`);
    }
    response.end();
  }

  await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const { port } = server.address() as AddressInfo;
  const settings = [
    'model = "test-model"',
    'model_provider = "local"',
    '[model_providers.local]',
    'name = "local"',
    `base_url = "http://127.0.0.1:${port}/v1"`,
    'wire_api = "responses"',
    'requires_openai_auth = false',
  ];
  mkdirSync(path.join(home, '.codex'));
  writeFileSync(path.join(home, '.codex/config.toml'), settings.join('\n'));
  const program = foundProgram(codexProgram!, { HOME: home });
  return { program, workspaceRoot: makeTestFolder(), requests };
}

/** An answer as the model's service streams it. */
async function* eventsOf({ text, command, isEscalated, pauseMs = 0 }: CodexModelAnswer, number: number) {
  const response = { id: `resp_${number}` };
  yield { type: 'response.created', response };
  let index = 0;
  if (text !== undefined) {
    const message = { type: 'message', id: `msg_${number}`, role: 'assistant' };
    yield { type: 'response.output_item.added', output_index: index, item: { ...message, content: [] } };
    for (const delta of text.match(/\S+\s*/g) ?? []) {
      const place = { output_index: index, content_index: 0, item_id: message.id };
      yield { type: 'response.output_text.delta', ...place, delta };
      if (pauseMs > 0) await delay(pauseMs);
    }
    const item = { ...message, content: [{ type: 'output_text', text }] };
    yield { type: 'response.output_item.done', output_index: index, item };
    index += 1;
  }
  if (command !== undefined) {
    const reason = { sandbox_permissions: 'require_escalated', justification: 'It must.' };
    const item = {
      type: 'function_call',
      id: `fc_${number}`,
      call_id: `call_${number}`,
      name: 'exec_command',
      arguments: JSON.stringify({ cmd: command, ...(isEscalated && reason) }),
    };
    yield { type: 'response.output_item.done', output_index: index, item };
  }
  const usage = { input_tokens: 100, output_tokens: 20, total_tokens: 120 };
  yield { type: 'response.completed', response: { ...response, usage } };
}
