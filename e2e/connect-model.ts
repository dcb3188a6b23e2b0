/*
 * Gives tests a local model server that passes the application's connection check and otherwise
 * answers as the test decides. connectModel starts one, then saves and verifies it through the
 * bridge in the page, and returns the server to the caller.
 */
import type { Page } from 'playwright';
import { startModelServer } from '#local-api/agents/test-model-server.ts';
import type { DesktopWith } from '#shared/has-service.ts';

type Answer = Parameters<typeof startModelServer>[0];

const CHECK = { name: 'marrovek_connection_check', arguments: { token: 'marrovek-model-check' } };

/** Starts a model on this machine that can also be verified. */
export function startVerifiableModel(answer: Answer, key?: string) {
  return startModelServer((request, index) => {
    // Exactly one offered tool marks the check: the first request is answered with a tool call,
    // and the one that carries the tool's result with text. A test's own request with a single
    // tool would never reach answer.
    if (request.tools?.length !== 1) return answer(request, index);
    return request.messages.at(-1)!.role === 'tool' ? { text: 'Fine.' } : { tools: [CHECK] };
  }, key);
}

/** Connects such a model, and verifies it as a user does. */
export async function connectModel(page: Page, answer: Answer) {
  const server = await startVerifiableModel(answer);
  // This function runs inside the page and cannot see variables out here, so the address is passed
  // as an argument.
  await page.evaluate(async (baseUrl) => {
    const bridge = (globalThis as unknown as { marrovekDesktop: DesktopWith<'model-connections'> })
      .marrovekDesktop;
    const { save, verify } = bridge.modelConnections;
    const settings = { name: 'Mine', driver: 'openai-compatible', auth: 'none', manualContextWindow: 32_768 };
    const saved = await save({ ...settings, baseUrl } as never);
    // The new connection is taken to be the last in the list.
    const { id, configGeneration: expectedGeneration } = (saved.ok && saved.value.connections.at(-1)) || {};
    await verify({ id, expectedGeneration, modelId: 'small' } as never);
  }, server.baseUrl);
  return server;
}
