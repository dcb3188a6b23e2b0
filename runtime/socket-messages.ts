import type { FailureParts } from './failure-parts.ts';
import type { Wire } from './port.ts';
import { isRecord, joinValue, splitValue, type Place } from './value-parts.ts';

/** What the two ends of a document's socket say to each other. */
export type SocketMessage =
  | { readonly request: number; readonly channel: string; readonly payload?: Wire }
  | { readonly answer: number; readonly payload?: Wire }
  | ({ readonly failure: number } & FailureParts)
  /** One-way; the numbers name the ports that come with it. */
  | { readonly channel: string; readonly payload?: Wire; readonly ports?: readonly number[] }
  | PortMessage;
export type PortMessage =
  | { readonly port: number; readonly message: Wire }
  /** So many messages have arrived. */
  | { readonly port: number; readonly taken: number }
  | { readonly port: number; readonly closed: true };

/** Channels that the runtime keeps for itself. */
export const RUNTIME_CHANNELS = {
  /** Request: the native paths of the files that the bridge keeps under a number. */
  nativePaths: 'runtime:native-paths',
  /** Request, and a message after each change: the key presses that the page must not see. */
  claimedKeys: 'runtime:claimed-keys',
  /** Message: one of them was pressed. */
  claimedKey: 'runtime:claimed-key',
  /** Message: the bridge script could not start. */
  bridgeFailed: 'runtime:bridge-failed',
} as const;

/**
 * A message is one text frame, and then a binary frame for each byte array in it. Fails before the first frame
 * when the message holds something that cannot leave its process.
 */
export function toFrames(message: SocketMessage): readonly [string, ...Uint8Array<ArrayBuffer>[]] {
  const { rest, parts } = splitValue(message, isBytes);
  return [JSON.stringify([rest, ...parts.map(({ place }) => place)]), ...parts.map(({ part }) => part)];
}

/** Takes the frames in the order in which they were sent. */
export function createMessageReader(
  receive: (message: SocketMessage) => void,
): (frame: string | Uint8Array) => void {
  let message: unknown;
  let places: readonly Place[] = [];
  let bytes: Uint8Array[] = [];

  return (frame) => {
    if (typeof frame === 'string') {
      [message, ...places] = JSON.parse(frame);
      bytes = [];
    } else {
      bytes.push(frame);
    }
    if (bytes.length < places.length) return;
    const parts = places.map((place, index) => ({ place, part: bytes[index] }));
    receive(joinValue(message, parts) as SocketMessage);
  };
}

function isBytes(value: unknown): value is Uint8Array<ArrayBuffer> {
  if (typeof value === 'object' && value !== null) {
    if (value instanceof Uint8Array) return true;
    if (Array.isArray(value) || isRecord(value)) return false;
  } else if (!['function', 'symbol', 'bigint'].includes(typeof value)) {
    return false;
  }
  throw new TypeError(`This cannot leave its process: ${Object.prototype.toString.call(value)}.`);
}
