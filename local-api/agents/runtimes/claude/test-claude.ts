/*
 * Starts a local server that plays the model, and points Claude Code at it through environment
 * variables. A request for messages gets either a fixed title or what the test's answer function
 * returns, and eventsOf turns that into a stream. The test holds the same requests array that the
 * server fills, so it can look at what was asked while the program still runs.
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { Fields } from '#shared/fields.ts';
import { makeTestFolder } from '../../../test-folder.ts';
import { recordsOf } from '../../protocols/agent-records.ts';
import { findProgram, foundProgram } from '../../test-conversation.ts';
import { startEventServer } from '../../test-model-server.ts';

export const claudeProgram = findProgram('claude');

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
  const address = await startEventServer((place, request) => {
    if (!place.endsWith('/messages')) return null;
    // A request without tools is taken for the one about a title. It is not kept, so it does not
    // shift the index by which a test plans its answers.
    const isAboutTitle = recordsOf(request['tools']).length === 0;
    // push returns the new length, so the first kept request gets index 0, while its ids are
    // numbered 1.
    const said = isAboutTitle ? { text: 'A title' } : answer(requests.push(request) - 1, request);
    return eventsOf(said, requests.length);
  });
  const program = foundProgram(claudeProgram!, {
    HOME: home,
    ANTHROPIC_BASE_URL: address,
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
    // The block opens with an empty input; the real one follows as JSON text in a single delta, at
    // index 1 after a text and 0 without one.
    const delta = { type: 'input_json_delta', partial_json: JSON.stringify(tool.input) };
    yield { type: 'content_block_start', index, content_block: block };
    yield { type: 'content_block_delta', index, delta };
    yield { type: 'content_block_stop', index };
  }
  yield { type: 'message_delta', delta: { stop_reason: tool ? 'tool_use' : 'end_turn' }, usage };
  yield { type: 'message_stop' };
}
