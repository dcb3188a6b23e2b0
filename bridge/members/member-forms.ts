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

  function subscription(channel: string) {
    return (listener: (event: never) => void): Off =>
      kit.on(channel, (payload) => listener(payload as never));
  }

  /** Also takes something that is no function, and then never calls it. */
  function guardedSubscription(channel: string) {
    const subscribe = subscription(channel);
    return (listener: (event: never) => void): Off =>
      typeof listener === 'function' ? subscribe(listener) : () => {};
  }

  return Object.freeze({ request, inquiry, message, subscription, guardedSubscription });
}

function unchanged(...[value]: readonly unknown[]): unknown {
  return value;
}
