import type { Unsubscribe } from './unsubscribe.ts';

/*
 * What crosses between a page and the main process stands in a table of its feature, a line for each:
 *
 *     export const noteBridge = {
 *       readNote: request<{ path: string }, Note>('note:read'),
 *       closeNote: message<{ path: string }>('note:close'),
 *       onNoteChanged: subscription<Note>('note:changed'),
 *     };
 *
 * The page calls what `membersOf` makes of it. The main process answers with `answerRequests`, and tells with
 * `tellPage`. The compiler holds both ends to these types, and nothing else names a channel.
 */

export interface BridgeTable {
  readonly [name: string]: BridgeMember | BridgeTable;
}

export interface BridgeMember<Call = unknown, Answer = unknown> {
  readonly form: 'request' | 'message' | 'subscription';
  readonly channel: string;
  /** Makes what is sent of what the page gives. */
  readonly shape?: (given: never, pathOf: PathOf) => unknown;
  /** How the page calls it, and how the main process answers. There are no such values, only their types. */
  readonly call?: Call;
  readonly answer?: Answer;
}

/** An event that the main process sends to pages. */
export interface BridgeEvent<Event = unknown> extends BridgeMember<
  (listener: (event: Event) => void) => Unsubscribe
> {
  readonly form: 'subscription';
}

/** The native path of a file that was dropped or picked; empty text for one that was made in the page. */
export type PathOf = (file: File) => string;

/**
 * What a page has sent, before anybody has looked at it: any field may be missing, or something else. Nothing at all
 * arrives as a record without fields.
 */
export type Unchecked<Sent> = [Sent] extends [object]
  ? { readonly [Name in FieldOf<Sent>]?: unknown }
  : unknown;
type FieldOf<Sent> = Sent extends unknown ? keyof Sent : never;

/** The members of a table as the page sees them. */
export type MembersOf<Table> = {
  readonly [Name in keyof Table]: Table[Name] extends BridgeMember<infer Call>
    ? Call
    : MembersOf<Table[Name]>;
};

/** A type of `unknown` is named by the service that answers. `Sent` is what `shape` makes of `Given`. */
export function request<Given = unknown, Answer = unknown, Sent = Given>(
  channel: string,
  shape: (given: Given, pathOf: PathOf) => Sent = (given) => given as unknown as Sent,
): BridgeMember<(given: Given) => Promise<Answer>, (given: Unchecked<Sent>) => Answer | Promise<Answer>> {
  return { form: 'request', channel, shape };
}

/** A request that sends nothing. Call it without arguments: an event could not even be passed to it. */
export function inquiry<Answer = unknown>(
  channel: string,
): BridgeMember<() => Promise<Answer>, () => Answer | Promise<Answer>> {
  return { form: 'request', channel, shape: () => undefined };
}

/** Nobody answers, and nobody hears when it fails. */
export function message<Given = unknown>(
  channel: string,
): BridgeMember<(given: Given) => void, (given: Unchecked<Given>) => void> {
  return { form: 'message', channel };
}

// oxlint-disable-next-line typescript/no-unnecessary-type-parameters -- the event has no value here
export function subscription<Event = unknown>(channel: string): BridgeEvent<Event> {
  return { form: 'subscription', channel };
}

export function isBridgeMember(entry: BridgeMember | BridgeTable): entry is BridgeMember {
  return typeof entry['channel'] === 'string';
}
