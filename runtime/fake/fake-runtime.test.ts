/*
 * Runs the shared runtime cases against the in-memory runtime, with a fresh desktop for each case.
 * Every page of that desktop reports its bridge arguments over `test:started` once it has loaded.
 * The object given to a case drives the page from its own side and gathers the news and port
 * messages that reach it, so a case can ask for them later.
 */
import { test } from 'vitest';
import type { Port, Wire } from '../port.ts';
import { runtimeCases, type TestDesktop, type TestPage } from '../test-runtime-cases.ts';
import { createFakeRuntime, type FakeRuntime } from './fake-runtime.ts';

test.each(runtimeCases)('$name', ({ run }) => run(createTestDesktop()));

function createTestDesktop(): TestDesktop {
  const fake = createFakeRuntime({
    runPage: ({ page, options, send }) =>
      page.on('loaded', () => send('test:started', options.bridgeArguments)),
  });
  return { runtime: fake.runtime, bridge: '/bridge.js', open: () => openTestPage(fake) };
}

async function openTestPage(fake: FakeRuntime): Promise<TestPage> {
  const inside = await fake.openPage();
  const { page } = inside;
  const window = fake.runtime.windowOf(page)!;
  let port: Port | undefined;
  let heard: Wire[] = [];
  let news: Wire[] = [];
  // A new document has heard nothing yet, so what the earlier one gathered is dropped.
  page.on('loaded', () => void (news = []));
  inside.on('news', (payload) => news.push(payload));
  inside.on('port', (_payload, [received]) => {
    heard = [];
    port = received;
    // Listening alone delivers nothing: messages wait in the port until the case calls `start`, so
    // none is lost before this listener is there.
    port?.on('message', (message) => heard.push(message));
    port?.on('closed', () => heard.push('closed'));
  });
  return {
    window,
    page,
    close: () => fake.outside(window).close(),
    followLink: (file) => inside.navigate(new URL(file, page.mainFrame.address).href),
    request: inside.request,
    requestFromSubFrame: (channel) =>
      inside.request(channel, null, inside.addFrame({ address: page.mainFrame.address })),
    send: async (channel, payload) => inside.send(channel, payload),
    news: async () => news,
    port: {
      start: async () => port?.start(),
      post: async (message) => port?.post(message),
      close: async () => port?.close(),
      heard: async () => heard,
    },
    showPicture: (address) =>
      inside.fetch(address, { kind: 'image' }).then(
        (response) => response.ok,
        () => false,
      ),
    // Takes the first chunk and cancels the rest, so a body without an end cannot hold up the
    // case.
    async readStart(address) {
      const reader = (await inside.fetch(address)).body!.getReader();
      const { value } = await reader.read();
      await reader.cancel();
      return new TextDecoder().decode(value);
    },
  };
}
