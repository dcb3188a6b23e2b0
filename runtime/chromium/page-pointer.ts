import { readFileSync } from 'node:fs';
import path from 'node:path';
import { createRefusable, type EventSource } from '../event-source.ts';
import type { PageEvents, PointerInput } from '../port.ts';
import { evaluate, type DevToolsSession } from './devtools-connection.ts';
import type { BridgeContext } from './native-paths.ts';
import { BRIDGE_WORLD } from './page-scripts.ts';

/** The mouse of a page. Few pages need this, so its script is only there when somebody listens or sends. */
export interface PagePointer {
  /** From now on every document of the page reports its mouse. */
  watch(): void;
  /** The page shows another document. */
  documentChanged(): void;
  /** Reaches the page itself, also where a view lies over it. */
  send(input: PointerInput): Promise<void>;
}

const BINDING = '__marrovekPointer';

export function createPagePointer(
  applicationFolder: string,
  events: EventSource<PageEvents>,
  findContext: () => BridgeContext,
): PagePointer {
  let watched = false;
  let equipped: (BridgeContext & { readonly ready: Promise<void> }) | null = null;

  async function equip(): Promise<BridgeContext> {
    const context = findContext();
    if (equipped?.session !== context.session) listen(context.session);
    if (equipped?.session !== context.session || equipped.contextId !== context.contextId)
      equipped = { ...context, ready: install(context) };
    await equipped.ready; // whoever sends input meanwhile must wait as well, or it would be lost
    return context;
  }

  function listen(session: DevToolsSession): void {
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === BINDING && executionContextId === equipped?.contextId)
        receive(JSON.parse(payload), equipped);
    });
  }

  async function install({ session, contextId }: BridgeContext): Promise<void> {
    const script = readFileSync(path.join(applicationFolder, 'out/page/pointer.js'), 'utf8');
    await session.send('Runtime.addBinding', { name: BINDING, executionContextName: BRIDGE_WORLD });
    const setup = JSON.stringify({ binding: BINDING });
    await evaluate(session, `((marrovekSetup) => {\n${script}\n})(${setup})`, contextId);
  }

  function receive(
    { turn, ...input }: PointerInput & { turn: number },
    { session, contextId }: BridgeContext,
  ): void {
    const asked = createRefusable(input);
    events.emit('pointer', asked.event);
    if (input.kind !== 'down' || !asked.isRefused()) return;
    // The page has seen the press by now, but it sees nothing of what follows.
    evaluate(session, `marrovekPointer.take(${turn})`, contextId).catch(() => {}); // the document has gone
  }

  function documentChanged(): void {
    if (watched) equip().catch(() => {}); // the next document is there already
  }

  return Object.freeze({
    watch() {
      if (watched) return;
      watched = true;
      documentChanged();
    },
    documentChanged,
    async send(input: PointerInput) {
      const { session, contextId } = await equip();
      await evaluate(session, `marrovekPointer.dispatch(${JSON.stringify(input)})`, contextId);
    },
  });
}
