import type { Transaction } from '@codemirror/state';

const WAYS = ['input.paste', 'input.drop', 'move.drop'];

/** The way on which a text has come here as a whole, pasted or dropped; undefined for all other changes. */
export function findWayOfBroughtText(transaction: Transaction): string | undefined {
  return WAYS.find((event) => transaction.isUserEvent(event));
}
