import { string, url } from 'css-tree';
import { readCssTokens } from './css-tokens.ts';

/** CSS functions whose text arguments are addresses. */
const LOADING_FUNCTION = /^(?:url|src|image|(?:-webkit-)?(?:image-set|cross-fade))$/;
/** Functions that may be their arguments. Any other, such as var(), could stand for an address. */
const KNOWN_ARGUMENT = /^(?:type|calc|[a-z-]+-gradient)$/;
const ALLOWED_DATA_URL = /^data:(?:image\/(?:png|jpeg|gif|webp|svg\+xml)|font\/(?:woff2?|ttf|otf));/i;
const MAX_DATA_URL_LENGTH = 512_000;
const MAX_PATH_LENGTH = 240;

/** Answers a data URL for a path that the theme has written. */
export type ResolveAsset = (path: string) => Promise<unknown>;

/** The value with its pictures and fonts inside. Throws when it would load anything from elsewhere. */
export async function embedAssets(value: string, resolveAsset: ResolveAsset | undefined): Promise<string> {
  const functions: string[] = [];
  let embedded = '';
  for (const { type, text } of readCssTokens(value)) {
    const loads = LOADING_FUNCTION.test(functions.at(-1) ?? '');
    if (type === 'url-token') {
      embedded += `url(${quote(await embedAsset(url.decode(text), resolveAsset))})`;
    } else if (type === 'string-token' && loads) {
      embedded += quote(await embedAsset(string.decode(text), resolveAsset));
    } else {
      embedded += text;
    }
    if (type === ')-token') functions.pop();
    if (type === '(-token') functions.push('');
    if (type === 'function-token') {
      const name = text.slice(0, -1).toLowerCase();
      if (loads && !LOADING_FUNCTION.test(name) && !KNOWN_ARGUMENT.test(name)) refuseAddress(`${text})`);
      functions.push(name);
    }
  }
  return embedded;
}

/** A path of the theme's own: nothing absolute, no other scheme. Where it leads is for the file system to say. */
export function isSafeRelativePath(path: string): boolean {
  if (path === '' || path.length > MAX_PATH_LENGTH || /^[/~]|\\|^[a-z][a-z0-9+.-]*:/i.test(path))
    return false;
  return !path.replace(/^\.\//, '').split('/').includes('');
}

async function embedAsset(address: string, resolveAsset: ResolveAsset | undefined): Promise<string> {
  if (/^data:/i.test(address)) {
    if (ALLOWED_DATA_URL.test(address) && address.length <= MAX_DATA_URL_LENGTH) return address;
    throw new TypeError('Theme CSS data URLs must be bounded image or font assets.');
  }
  if (!isSafeRelativePath(address)) refuseAddress(address);
  if (!resolveAsset) throw new TypeError(`Theme CSS asset cannot be resolved: ${address}.`);
  const dataUrl = await resolveAsset(address);
  if (typeof dataUrl === 'string' && ALLOWED_DATA_URL.test(dataUrl)) return dataUrl;
  throw new TypeError(`Theme CSS asset resolver returned an unsupported URL for ${address}.`);
}

/** For texts of many megabytes. */
function quote(dataUrl: string): string {
  return `"${dataUrl.replace(/["\\\n\r\f]/g, (character) => `\\${character.charCodeAt(0).toString(16)} `)}"`;
}

function refuseAddress(address: string): never {
  throw new TypeError(`Theme CSS cannot load external asset URL: ${address}.`);
}
