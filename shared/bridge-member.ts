import type { Unsubscribe } from './unsubscribe.ts';

/** A member of the page's bridge that only carries what it is given: one line in a table of its family. */
export interface BridgeMember<Call = unknown> {
  readonly form: 'request' | 'inquiry' | 'message' | 'subscription';
  readonly channel: string;
  /** What is sent in place of the argument, or told in place of the payload. */
  readonly shape?: ((value: never) => unknown) | undefined;
  /** How a page calls it. There is no such value, only its type. */
  readonly call?: Call;
}

export interface BridgeTable {
  readonly [name: string]: BridgeMember | BridgeTable;
}

/** The members of a table as the page sees them. */
export type MembersOf<Table> = {
  readonly [Name in keyof Table]: Table[Name] extends BridgeMember<infer Call>
    ? Call
    : MembersOf<Table[Name]>;
};

/** A type of `unknown` is named by the service that answers. */
export function request<Request = unknown, Answer = unknown>(
  channel: string,
  shape?: (request: Request) => unknown,
): BridgeMember<(request: Request) => Promise<Answer>> {
  return { form: 'request', channel, shape };
}

/** A request without a payload. */
export function inquiry<Answer = unknown>(channel: string): BridgeMember<() => Promise<Answer>> {
  return { form: 'inquiry', channel };
}

// eslint-disable-next-line typescript/no-unnecessary-type-parameters -- the payload has no value here
export function message<Payload = unknown>(
  channel: string,
  shape?: (payload: Payload) => unknown,
): BridgeMember<(payload: Payload) => void> {
  return { form: 'message', channel, shape };
}

// eslint-disable-next-line typescript/no-unnecessary-type-parameters -- nor has the event
export function subscription<Event = unknown>(
  channel: string,
  /** Null for what is no such event. */
  shape?: (payload: unknown) => Event | null,
): BridgeMember<(listener: (event: Event) => void) => Unsubscribe> {
  return { form: 'subscription', channel, shape };
}

export function isBridgeMember(entry: BridgeMember | BridgeTable): entry is BridgeMember {
  return typeof entry['channel'] === 'string';
}
