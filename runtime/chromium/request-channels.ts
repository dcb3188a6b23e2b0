/*
 * Routes what pages send over their links to the code of the main process that has registered for
 * the channel. A message with a `request` goes to the channel's single handler, and its result or
 * failure returns over the same link under the same `request` value. A message with a channel
 * alone goes to the listeners and gets no reply. Registration and `receive` share one handler map
 * and one event source.
 */
import { createEventSource } from '../event-source.ts';
import { splitFailure } from '../failure-parts.ts';
import type { RequestEvent, RequestRegistrar, Wire } from '../port.ts';
import type { SocketMessage } from '../socket-messages.ts';
import type { DocumentLink } from './document-link.ts';

type Handler = Parameters<RequestRegistrar['handle']>[1];
type Listener = Parameters<RequestRegistrar['on']>[1];

/** What the main process answers and hears; `receive` takes the messages of every page. */
export function createRequestChannels(): {
  readonly requests: RequestRegistrar;
  receive(message: SocketMessage, link: DocumentLink): void;
} {
  const handlers = new Map<string, Handler>();
  const messages = createEventSource<Record<string, { event: RequestEvent; payload: Wire }>>();

  const requests: RequestRegistrar = Object.freeze({
    handle(channel: string, handler: Handler) {
      if (handlers.has(channel)) throw new Error(`"${channel}" already has a handler.`);
      handlers.set(channel, handler);
      // Removes this handler only: called again after another has taken the channel, it leaves the
      // newer one in place.
      return () => {
        if (handlers.get(channel) === handler) handlers.delete(channel);
      };
    },
    on(channel: string, listener: Listener) {
      return messages.on(channel, ({ event, payload }) => listener(event, payload));
    },
  });

  function receive(message: SocketMessage, link: DocumentLink): void {
    const event = Object.freeze({ page: link.page, frame: link.frame });
    // This check has to come first: a request has a channel too, and among the listeners it would
    // stay unanswered.
    if ('request' in message) {
      const { request, channel, payload } = message;
      answer(channel, event, payload)
        .then((result) => link.send({ answer: request, payload: result }))
        .catch((error: unknown) => link.send({ failure: request, ...splitFailure(error) }));
    } else if ('channel' in message) {
      messages.emit(message.channel, { event, payload: message.payload });
    }
  }

  // Async, so that a handler which throws at once fails the request too.
  async function answer(channel: string, event: RequestEvent, payload: Wire): Promise<Wire> {
    const handler = handlers.get(channel);
    if (!handler) throw new Error(`"${channel}" has no handler.`);
    return handler(event, payload);
  }

  return Object.freeze({ requests, receive });
}
