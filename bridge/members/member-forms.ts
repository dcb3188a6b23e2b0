import type { BridgeKit, Off, Wire } from '#runtime/port.ts';

export type MemberForms = ReturnType<typeof createMemberForms>;

/** The forms that a member of the bridge can have; each member is one of them with a channel. */
export function createMemberForms(kit: BridgeKit) {
  /** Sends its argument, or what `shape` makes of it, and completes with the answer. */
  function request<Values extends readonly unknown[], Answer>(
    channel: string,
    shape: (...values: Values) => unknown = unchanged,
  ) {
    return async (...values: Values) => (await kit.request(channel, shape(...values) as Wire)) as Answer;
  }

  /** A request without a payload, whatever it is called with: it may well be somebody's click handler. */
  function inquiry<Answer>(channel: string) {
    return async () => (await kit.request(channel)) as Answer;
  }

  function message<Values extends readonly unknown[]>(
    channel: string,
    shape: (...values: Values) => unknown = unchanged,
  ) {
    return (...values: Values) => kit.send(channel, shape(...values) as Wire);
  }

  /** The listener gets what is sent, or what `shape` makes of it; null is no event. */
  function subscription(channel: string, shape: (payload: never) => unknown = unchanged) {
    return (listener: (event: never) => void): Off =>
      kit.on(channel, (payload) => {
        const event = shape(payload as never);
        if (event !== null) listener(event as never);
      });
  }

  /** Also takes something that is no function, and then never calls it. */
  function guardedSubscription(channel: string, shape?: (payload: never) => unknown) {
    const subscribe = subscription(channel, shape);
    return (listener: (event: never) => void): Off =>
      typeof listener === 'function' ? subscribe(listener) : () => {};
  }

  return Object.freeze({ request, inquiry, message, subscription, guardedSubscription });
}

function unchanged(...[value]: readonly unknown[]): unknown {
  return value;
}
