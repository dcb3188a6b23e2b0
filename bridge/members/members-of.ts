/*
 * Turns a table of channels into the functions that a page calls. A group in the table becomes an
 * object of its own, at any depth, and each entry becomes a request, a message or a subscription
 * by its form.
 */
import type { BridgeKit, Wire } from '#runtime/port.ts';
import {
  isBridgeMember,
  type BridgeMember,
  type BridgeTable,
  type MembersOf,
} from '#shared/bridge-member.ts';

/** What a page calls for each line of the table. */
export function membersOf<Table extends BridgeTable>(table: Table, kit: BridgeKit): MembersOf<Table> {
  const members = Object.entries(table).map(([name, entry]) => [
    name,
    isBridgeMember(entry) ? memberOf(entry, kit) : membersOf(entry, kit),
  ]);
  return Object.fromEntries(members) as MembersOf<Table>;
}

function memberOf({ form, channel, shape }: BridgeMember, kit: BridgeKit): unknown {
  switch (form) {
    case 'request':
      // Being async, it turns an error from `shape` into a rejection, and nothing is sent.
      return async (given: Wire) =>
        kit.request(channel, shape ? (shape(given as never, kit.pathOf) as Wire) : given);
    case 'message':
      return (given: Wire) => kit.send(channel, given);
    case 'subscription':
      // The wrapper hands on the event alone, without the ports that the kit also gives. Something
      // that is no function gets an `off` that does nothing.
      return (listener: (event: Wire) => void) =>
        typeof listener === 'function' ? kit.on(channel, (event) => listener(event)) : () => {};
  }
}
