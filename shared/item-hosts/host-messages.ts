/*
 * What an execution host and the main process tell each other beside their calls:
 *
 *     main ── initialize (a call) ──> host          the host builds its service
 *          <── heartbeat, native-process, event ──
 *          ── display-port, with the port of a page ──>
 *          ── terminate ──>                          the service closes …
 *          <── shutdown-ready ──                     … and what it has started can be ended
 *          ── terminate-exit ──>                     the host exits
 */

type InGeneration<Message> = Message & { readonly generation: string };

/** From the host. */
export type HostNotice = InGeneration<
  | { readonly type: 'heartbeat'; readonly rss: number }
  | NativeProcessNotice
  | { readonly type: 'event'; readonly event: HostEvent }
  | { readonly type: 'shutdown-ready' }
>;

/** A program that the host has started, or that has ended. */
export interface NativeProcessNotice {
  readonly type: 'native-process';
  readonly action: 'spawn' | 'exit';
  readonly pid: number;
  /** It leads a process group of its own. */
  readonly grouped: boolean;
}

/** Something went wrong beside any call. */
export interface HostEvent {
  readonly type: string;
  readonly code: string;
  readonly message: string;
}

/** To the host. */
export type HostOrder = InGeneration<
  | { readonly type: 'terminate' }
  | { readonly type: 'terminate-exit' }
  | { readonly type: 'display-port'; readonly binding: DisplayBinding }
>;

/** Whose port it is: a page's, for this connection. */
export interface DisplayBinding {
  readonly connection: string;
}

export const HEARTBEAT_MS = 2_000;
