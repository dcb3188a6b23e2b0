/*
 * Which pages of the web a document may show: public ones, never what lies on this machine or in its network.
 */

const LOCAL_HOST = /^$|^localhost$|\.(?:localhost|local|home\.arpa)$/;

/** The address as it will be loaded; null for one that may not be. */
export function parseWebEmbedAddress(value: unknown): string | null {
  const url = typeof value === 'string' ? URL.parse(value) : null;
  if (url?.protocol !== 'https:' || url.username !== '' || url.password !== '') return null;
  const host = url.hostname.replace(/\.+$/, '');
  // The parser has brought every spelling of an IP address into one of these two forms.
  const isAddress = host.startsWith('[') || /^[\d.]+$/.test(host);
  const isPublic = isAddress ? isPublicAddress(host.replace(/[[\]]/g, '')) : !LOCAL_HOST.test(host);
  return isPublic ? url.href : null;
}

/** Whether an IP address is one machine of the internet. False for anything else. */
export function isPublicAddress(address: string): boolean {
  if (/^\d+(?:\.\d+){3}$/.test(address)) return isPublicIpv4(address.split('.').map(Number));
  const host = URL.parse(`https://[${address.replace(/%.*$/, '')}]`)?.hostname;
  if (!host) return false;
  const [head = '', tail] = host.slice(1, -1).split('::');
  const before = readGroups(head);
  const after = readGroups(tail ?? '');
  const zeros = Array.from({ length: 8 - before.length - after.length }, () => 0);
  return isPublicIpv6([...before, ...zeros, ...after]);
}

function readGroups(text: string): readonly number[] {
  return text === '' ? [] : text.split(':').map((group) => Number.parseInt(group, 16));
}

function isPublicIpv4([a = 256, b = 0, c = 0, d = 0]: readonly number[]): boolean {
  if (Math.max(a, b, c, d) > 255) return false;
  const isReserved =
    [0, 10, 127].includes(a) ||
    a >= 224 ||
    (a === 100 && b >= 64 && b < 128) ||
    (a === 169 && b === 254) ||
    (a === 172 && b >= 16 && b < 32) ||
    (a === 192 && (b === 168 || (b === 0 && (c === 0 || c === 2)))) ||
    (a === 198 && (b === 18 || b === 19 || (b === 51 && c === 100))) ||
    (a === 203 && b === 0 && c === 113);
  return !isReserved;
}

function isPublicIpv6(words: readonly number[]): boolean {
  const [first = 0, second = 0, , , , sixth = 0, seventh = 0, eighth = 0] = words;
  const holdsIpv4 = words.slice(0, 5).every((word) => word === 0) && (sixth === 0 || sixth === 0xffff);
  if (holdsIpv4) return isPublicIpv4([seventh >> 8, seventh & 255, eighth >> 8, eighth & 255]);
  const isSpecial = first === 0x2002 || (first === 0x2001 && [0, 2, 0xdb8].includes(second));
  return first >> 13 === 1 && !isSpecial;
}
