/*
 * Builds the name for a given copy index by taking an existing copy suffix off, adding the index
 * to its number and putting the extension back.
 */
import { resolveCopyNameExtension } from '../files/file-format-policy.ts';
import { shortenName } from '../files/shorten-name.ts';

const MAX_NAME_BYTES = 255;

/** "notes.md", then "notes copy.md", "notes copy 2.md" and so on; a copy of a copy goes on counting. */
export function createKeepBothCopyName(
  preferredName: string,
  copyIndex: number,
  isDirectory: boolean,
): string {
  if (copyIndex === 0) return preferredName;
  const extension = isDirectory ? '' : resolveCopyNameExtension(preferredName);
  const stem = preferredName.slice(0, preferredName.length - extension.length);
  // "notes copy 2.md" with index 1 gives base "notes" and number 2 + 1, so "notes copy 3.md".
  const { base, copyNumber } = parseKeepBothCopySuffix(stem);
  const number = copyNumber + copyIndex;
  const ending = `${number === 1 ? ' copy' : ` copy ${number}`}${extension}`;
  // Only the base is shortened, so number and extension survive: " copy 2.md" takes 10 bytes and
  // leaves 245.
  return shortenName(base, MAX_NAME_BYTES - Buffer.byteLength(ending)) + ending;
}

/**
 * " copy" without digits counts as 1. "notes copy 0" is no copy name and stays whole as the base.
 */
function parseKeepBothCopySuffix(stem: string): { base: string; copyNumber: number } {
  const [, base, digits = '1'] = /^(.+) copy(?: (\d+))?$/is.exec(stem) ?? [];
  const copyNumber = Number(digits);
  const isCopy = base !== undefined && copyNumber >= 1 && Number.isSafeInteger(copyNumber);
  return isCopy ? { base, copyNumber } : { base: stem, copyNumber: 0 };
}
