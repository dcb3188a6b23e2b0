/*
 * Finds out whether agents can use a configured model by holding a short conversation with it. The
 * global fetch is replaced first, so that the status of the latest answer is known beside whatever
 * error the model runtime makes of it. Two requests follow: the first must bring a tool call, the
 * second must bring words. When something fails, the status is asked for the reason before the
 * error is.
 */
import { connectionError, knownErrorCode } from '#shared/agents/models/connection-error.ts';
import type { ModelConnectionConfiguration } from '#shared/agents/models/model-lease.ts';
import type { VerificationAnswer } from '../worker-wire.ts';
import { createModelFetch } from './model-fetch.ts';
import { createConnectionModelRuntime } from './model-runtime.ts';

const CHECK_TEXT = 'marrovek-model-check';
const CHECK_TOOL = {
  name: 'marrovek_connection_check',
  description: 'Returns the supplied check text. Uses no files and no commands.',
  parameters: {
    type: 'object',
    properties: { token: { type: 'string' } },
    required: ['token'],
    additionalProperties: false,
  },
};

/** Tells whether agents can work with the model, or what its server has refused. */
export async function verifyConnectionModel(
  configuration: ModelConnectionConfiguration,
): Promise<VerificationAnswer> {
  // Kept before the global is replaced: the wrapper below has to call this one, since
  // `globalThis.fetch` would by then lead back to the wrapper.
  const { fetch } = globalThis;
  /** Of the last answer; null when there was none. */
  let status: number | null = null;
  globalThis.fetch = createModelFetch(configuration, async (request) => {
    // Cleared before the request goes out, so that one without an answer counts as NETWORK_ERROR
    // even when an earlier one had brought 200.
    status = null;
    const response = await fetch(request);
    ({ status } = response);
    return response;
  });
  try {
    await converse(configuration);
    return { verified: true };
  } catch (error) {
    // A 429 gives QUOTA_EXCEEDED whatever the error says. A 200 or 404 gives null, and then the
    // error itself decides the code.
    return { verified: false, code: refusalOf(status) ?? knownErrorCode(error) };
  }
}

/** Null when the server has done its part. */
function refusalOf(status: number | null) {
  if (status === null) return 'NETWORK_ERROR';
  if (status === 401 || status === 403) return 'AUTHENTICATION_FAILED';
  if (status === 402 || status === 429) return 'QUOTA_EXCEEDED';
  return status >= 500 ? 'SERVER_FAILED' : null;
}

/** A short made-up conversation. Fails unless the model calls a tool as it is told, and then answers. */
async function converse(configuration: ModelConnectionConfiguration): Promise<void> {
  const { connectionId, selectedModelId } = configuration;
  const runtime = await createConnectionModelRuntime(configuration);
  const model = runtime.getModel(connectionId, selectedModelId);
  if (!model) throw connectionError('MODEL_UNAVAILABLE');
  const question = { role: 'user', content: CHECK_TEXT, timestamp: Date.now() } as const;

  const first = await runtime.completeSimple(model, {
    systemPrompt:
      `This is a connection compatibility test. Call the tool ${CHECK_TOOL.name} ` +
      'with exactly the text that the user supplies. Use no other tool.',
    messages: [question],
    tools: [CHECK_TOOL],
  });
  const call = first.content.find((part) => part.type === 'toolCall');
  // A model that rewrites the text fails here, although its server has answered well.
  const isRight = call?.name === CHECK_TOOL.name && call.arguments['token'] === CHECK_TEXT;
  if (first.stopReason === 'error' || !isRight) throw connectionError('VERIFICATION_FAILED');

  // The first answer goes back whole, and the result names the id of its call, which ties the two
  // together.
  const last = await runtime.completeSimple(model, {
    systemPrompt: 'The check has completed. Confirm that in a few words, without calling a tool.',
    messages: [
      question,
      first,
      {
        role: 'toolResult',
        toolCallId: call.id,
        toolName: CHECK_TOOL.name,
        content: [{ type: 'text', text: 'Connection check passed.' }],
        isError: false,
        timestamp: Date.now(),
      },
    ],
    tools: [CHECK_TOOL],
  });
  const hasWords = last.content.some((part) => part.type === 'text' && part.text.trim() !== '');
  if (last.stopReason === 'error' || !hasWords) throw connectionError('VERIFICATION_FAILED');
}
