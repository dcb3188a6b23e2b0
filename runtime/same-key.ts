import type { KeyPress } from './port.ts';

/** Letters count as the same with and without Caps Lock. */
export function isSameKey(one: KeyPress, other: KeyPress): boolean {
  return (
    one.key.toLowerCase() === other.key.toLowerCase() &&
    one.shift === other.shift &&
    one.control === other.control &&
    one.alt === other.alt &&
    one.meta === other.meta
  );
}
