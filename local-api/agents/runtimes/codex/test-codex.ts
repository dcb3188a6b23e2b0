/*
 * Lets tests run the real Codex against a small event server that plays the model. A request whose
 * path ends in /responses is recorded and handed to the test's callback, and the answer is
 * streamed back in a fixed order: created, text, command, helper task, completed. The settings
 * that point Codex at this server go into a fresh home folder, so the server must be listening
 * before they are written.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { Fields } from '#shared/fields.ts';
import { makeTestFolder } from '../../../test-folder.ts';
import { findProgram, foundProgram } from '../../test-conversation.ts';
import { startEventServer } from '../../test-model-server.ts';

export const codexProgram = findProgram('codex');

export interface CodexModelAnswer {
  readonly text?: string;
  readonly command?: string;
  /** It asks to run the command outside of Codex's sandbox. */
  readonly isEscalated?: boolean;
  /** For the end of the command. After that it runs on by itself. */
  readonly waitMs?: number;
  /** What a helper is told to do. */
  readonly task?: string;
  /** Between two words. */
  readonly pauseMs?: number;
}

/** For tests: the real Codex with a model on this machine, and an empty project. */
export async function prepareCodex(answer: (index: number, request: Fields) => CodexModelAnswer) {
  const home = makeTestFolder();
  const requests: Fields[] = [];
  // push returns the new length, so the first request reaches the callback with index 0. The
  // arguments are evaluated from left to right, so requests.length is then already 1 and the ids
  // of that answer end in _1. Other paths get null.
  const address = await startEventServer((place, request) =>
    place.endsWith('/responses')
      ? eventsOf(answer(requests.push(request) - 1, request), requests.length)
      : null,
  );
  const settings = [
    'model = "test-model"',
    'model_provider = "local"',
    'approvals_reviewer = "auto_review"', // as for many who sign in
    '[model_providers.local]',
    'name = "local"',
    `base_url = "${address}/v1"`,
    'wire_api = "responses"',
    'requires_openai_auth = false',
  ];
  mkdirSync(path.join(home, '.codex'));
  writeFileSync(path.join(home, '.codex/config.toml'), settings.join('\n'));
  // A test has to skip itself when codexProgram is missing, because the assertion here checks
  // nothing at run time.
  const program = foundProgram(codexProgram!, { HOME: home });
  return { program, workspaceRoot: makeTestFolder(), requests };
}

/** An answer as the model's service streams it. */
async function* eventsOf(
  { text, command, isEscalated, waitMs, task, pauseMs = 0 }: CodexModelAnswer,
  number: number,
) {
  const response = { id: `resp_${number}` };
  yield { type: 'response.created', response };
  let index = 0;
  if (text !== undefined) {
    const message = { type: 'message', id: `msg_${number}`, role: 'assistant' };
    yield { type: 'response.output_item.added', output_index: index, item: { ...message, content: [] } };
    // Each piece keeps the space after its word: 'Hello there.' goes out as 'Hello ' and 'there.'.
    // An empty text matches nothing and sends no delta, but its message is still opened and
    // finished.
    for (const delta of text.match(/\S+\s*/g) ?? []) {
      const place = { output_index: index, content_index: 0, item_id: message.id };
      yield { type: 'response.output_text.delta', ...place, delta };
      if (pauseMs > 0) await delay(pauseMs);
    }
    const item = { ...message, content: [{ type: 'output_text', text }] };
    yield { type: 'response.output_item.done', output_index: index, item };
    // A command that follows a text takes output index 1; without a text it takes 0.
    index += 1;
  }
  if (command !== undefined) {
    // These fields are added only for an escalated command, since spreading false or undefined
    // adds nothing. An undefined waitMs vanishes as well, because JSON.stringify leaves such keys
    // out.
    const reason = { sandbox_permissions: 'require_escalated', justification: 'It must.' };
    const item = {
      type: 'function_call',
      id: `fc_${number}`,
      call_id: `call_${number}`,
      name: 'exec_command',
      arguments: JSON.stringify({ cmd: command, yield_time_ms: waitMs, ...(isEscalated && reason) }),
    };
    yield { type: 'response.output_item.done', output_index: index, item };
  }
  if (task !== undefined) {
    const item = {
      type: 'function_call',
      id: `fc_${number}`,
      call_id: `call_${number}`,
      namespace: 'multi_agent_v1',
      name: 'spawn_agent',
      arguments: JSON.stringify({ message: task }),
    };
    yield { type: 'response.output_item.done', output_index: index, item };
  }
  const usage = { input_tokens: 100, output_tokens: 20, total_tokens: 120 };
  yield { type: 'response.completed', response: { ...response, usage } };
}
