import { connectionError } from '#shared/agents/models/connection-error.ts';
import type { ModelConnectionConfiguration } from '#shared/agents/models/model-lease.ts';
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

/** A short made-up conversation. Fails unless the model calls a tool as it is told, and then answers. */
export async function verifyConnectionModel(configuration: ModelConnectionConfiguration): Promise<void> {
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
  const isRight = call?.name === CHECK_TOOL.name && call.arguments['token'] === CHECK_TEXT;
  if (first.stopReason === 'error' || !isRight) throw connectionError('VERIFICATION_FAILED');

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
