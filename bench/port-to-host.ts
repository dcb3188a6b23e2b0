/*
 * Compares two ways from a page to a utility process: a transferred message port and a bare
 * WebSocket on the loopback address. The host script is written and started first, as the page
 * needs the number of its socket server. Then one end of a port pair goes to the host and the
 * other through the bridge to the page. The page keeps its port and socket as globals, which the
 * timed snippets use by name.
 */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { createTestApplication, startTestDesktop } from '#runtime/chromium/test-desktop.ts';
import { median, type Figure } from './parts/figure.ts';

/**
 * Page and host share this number: the host answers after the hundredth block, so a round that
 * sent fewer would never end.
 */
const BLOCKS = 100;
const ROUNDS = 5;
const LEAST = 0.5;

const BRIDGE = `defineBridge((kit) => {
  kit.on('port', (_payload, ports) => window.postMessage('port', '*', ports));
});`;

/** Counts what it is sent, through a port and through a socket of its own. */
const HOST = `
import { openParentLink } from ${JSON.stringify(path.resolve('runtime/node/host-link.ts'))};
import { WebSocketServer } from ${JSON.stringify(path.resolve('node_modules/ws/wrapper.mjs'))};
function count(tell) {
  let blocks = 0;
  return () => (blocks += 1) % ${BLOCKS} === 0 && tell('all');
}
const link = openParentLink();
link.on('message', ({ ports: [port] }) => {
  port.on('message', count((text) => port.post(text)));
  port.start();
});
const server = new WebSocketServer({ host: '127.0.0.1', port: 0, perMessageDeflate: false });
server.on('connection', (socket) => socket.on('message', count((text) => socket.send(text))));
server.on('listening', () => link.post(server.address().port));`;

/** A page sends 100 MiB to a utility process. */
export async function measure(): Promise<Figure> {
  const application = await createTestApplication();
  const { runtime, open } = await startTestDesktop(application.folder);
  const module = path.join(application.folder, 'host.mjs');
  writeFileSync(module, HOST);
  const host = runtime.startHost({
    module,
    arguments: [],
    name: 'Bench',
    heapMegabytes: 512,
  });
  // The server listens on port 0, so its real number is known only from the host's first message.
  const socketPort = await new Promise((resolve) => host.on('message', ({ data }) => resolve(data)));

  writeFileSync(path.join(application.folder, 'bridge.js'), BRIDGE);
  const { page, run } = await open();
  const [forPage, forHost] = runtime.joinedPorts();
  host.post(null, [forHost]);
  // This listener has to be there before the port is sent, as a window message that nobody listens
  // for is lost.
  await run(`addEventListener('message', ({ ports: [port] }) => {
    globalThis.port = port;
    port.start();
  })`);
  page.send('port', null, [forPage]);
  await run(`new Promise((resolve) => {
    globalThis.socket = new WebSocket('ws://127.0.0.1:${String(socketPort)}');
    socket.addEventListener('open', resolve);
  })`);

  const speeds = { port: [] as number[], socket: [] as number[] };
  for (let round = 0; round < ROUNDS; round += 1) {
    // The transfer list takes the buffer away from the page, so a block can't be sent twice and
    // each round makes its own.
    speeds.port.push(await run(timeInPage('port', 'postMessage(block, [block.buffer])')));
    speeds.socket.push(await run(timeInPage('socket', 'send(block)')));
  }
  host.kill();
  application.remove();
  const [value, limit] = [median(speeds.port), median(speeds.socket)];
  return {
    name: '100 MB from a page to a utility process',
    unit: 'MB/s',
    value,
    limit: { value: limit, of: 'a bare WebSocket between them' },
    wanted: { text: `a ratio of at least ${LEAST}`, reached: value / limit >= LEAST },
  };
}

/** MiB per second, from the first block to the answer. */
function timeInPage(way: 'port' | 'socket', send: string): string {
  // The blocks are filled before the clock starts. An answer after 250 ms gives 100 * 1000 / 250 =
  // 400 MiB per second.
  return `new Promise((resolve) => {
    const blocks = Array.from({ length: ${BLOCKS} }, () => new Uint8Array(2 ** 20).fill(7));
    const start = performance.now();
    ${way}.addEventListener('message', () => resolve((${BLOCKS} * 1000) / (performance.now() - start)), { once: true });
    for (const block of blocks) ${way}.${send};
  })`;
}
