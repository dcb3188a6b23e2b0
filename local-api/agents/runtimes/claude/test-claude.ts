import { existsSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { onTestFinished } from 'vitest';
import { parseFields, type Fields } from '#shared/fields.ts';
import { makeTestFolder } from '../../../test-folder.ts';
import { recordsOf } from '../../protocols/agent-records.ts';
import { foundProgram } from '../../test-conversation.ts';

/** Where this computer has Claude Code; null where it has none. */
export const claudeProgram =
  (process.env['PATH'] ?? '')
    .split(path.delimiter)
    .map((folder) => path.join(folder, 'claude'))
    .find((file) => existsSync(file)) ?? null;

export interface ClaudeModelAnswer {
  readonly text?: string;
  readonly tool?: { readonly name: string; readonly input: object };
  /** Between two words. */
  readonly pauseMs?: number;
}

/** For tests: the real Claude Code with a model on this machine, and an empty project. */
export async function prepareClaude(answer: (index: number, request: Fields) => ClaudeModelAnswer) {
  const home = makeTestFolder();
  const requests: Fields[] = [];
  const server = createServer((incoming, response) => void respond(incoming, response));

  async function respond(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const request = parseFields(Buffer.concat(await incoming.toArray()).toString('utf8'));
    if (!request || !/\/messages(?:\?|$)/.test(incoming.url ?? '')) {
      response.writeHead(404).end('{}');
      return;
    }
    const isAboutTitle = recordsOf(request['tools']).length === 0;
    const said = isAboutTitle ? { text: 'A title' } : answer(requests.push(request) - 1, request);
    response.writeHead(200, { 'content-type': 'text/event-stream' });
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
  const program = foundProgram(claudeProgram!, {
    HOME: home,
    ANTHROPIC_BASE_URL: `http://127.0.0.1:${port}`,
    ANTHROPIC_API_KEY: 'none',
  });
  return { program, workspaceRoot: makeTestFolder(), requests };
}

/** An answer as the model's service streams it. */
async function* eventsOf({ text, tool, pauseMs = 0 }: ClaudeModelAnswer, number: number) {
  const usage = { input_tokens: 10, output_tokens: 5 };
  const message = { id: `msg_${number}`, type: 'message', role: 'assistant', model: 'test' };
  yield { type: 'message_start', message: { ...message, content: [], stop_reason: null, usage } };
  let index = 0;
  if (text !== undefined) {
    yield { type: 'content_block_start', index, content_block: { type: 'text', text: '' } };
    for (const word of text.match(/\S+\s*/g) ?? []) {
      yield { type: 'content_block_delta', index, delta: { type: 'text_delta', text: word } };
      if (pauseMs > 0) await delay(pauseMs);
    }
    yield { type: 'content_block_stop', index };
    index += 1;
  }
  if (tool) {
    const block = { type: 'tool_use', id: `toolu_${number}`, name: tool.name, input: {} };
    const delta = { type: 'input_json_delta', partial_json: JSON.stringify(tool.input) };
    yield { type: 'content_block_start', index, content_block: block };
    yield { type: 'content_block_delta', index, delta };
    yield { type: 'content_block_stop', index };
  }
  yield { type: 'message_delta', delta: { stop_reason: tool ? 'tool_use' : 'end_turn' }, usage };
  yield { type: 'message_stop' };
}
