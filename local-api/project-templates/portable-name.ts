// oxlint-disable-next-line no-control-regex -- some systems take them, others do not
const FORBIDDEN = /[<>:"/\\|?*\u0000-\u001f\u007f]|[. ]$/;
const RESERVED_NAME = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;
const MAX_BYTES = 240;

/** Whether every platform takes the characters as the name of a file or folder. */
export function isPortableName(name: string): boolean {
  return name !== '' && !FORBIDDEN.test(name) && !RESERVED_NAME.test(name);
}

export function isNameTooLong(name: string): boolean {
  return Buffer.byteLength(name) > MAX_BYTES;
}
