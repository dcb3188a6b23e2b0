import { fromTransportAddress, toTransportAddress, type Transport } from '../../transport-address.ts';

/**
 * The browser refuses to fetch the application's own schemes before anybody could redirect the request, so the
 * page's requests name the transport address from the start. Pictures, style sheets and media need no help.
 */
export function teachRequests(transport: Transport): void {
  const { fetch: browserFetch } = globalThis;
  globalThis.fetch = async (input, options) => {
    const address = input instanceof Request ? input.url : String(input);
    const loadable = toTransportAddress(transport, address);
    if (loadable === null) return browserFetch(input, options);
    const response = await browserFetch(
      input instanceof Request ? new Request(loadable, input) : loadable,
      options,
    );
    return Object.defineProperty(response, 'url', { value: address });
  };

  const { open } = XMLHttpRequest.prototype;
  XMLHttpRequest.prototype.open = function (method: string, address: string | URL, ...rest: unknown[]) {
    const loadable = toTransportAddress(transport, String(address)) ?? address;
    Reflect.apply(open, this, [method, loadable, ...rest]);
  };
}

/** Frames made from markup are not seen here: their source must be the loadable address. */
export function teachFrames(transport: Transport): void {
  const source = Object.getOwnPropertyDescriptor(HTMLIFrameElement.prototype, 'src')!;
  const loadable = (address: unknown) => toTransportAddress(transport, String(address)) ?? String(address);
  Object.defineProperty(HTMLIFrameElement.prototype, 'src', {
    ...source,
    get() {
      return fromTransportAddress(transport, Reflect.apply(source.get!, this, []));
    },
    set(address) {
      Reflect.apply(source.set!, this, [loadable(address)]);
    },
  });

  const { setAttribute } = Element.prototype;
  Element.prototype.setAttribute = function (name, value) {
    const isSource = this instanceof HTMLIFrameElement && name.toLowerCase() === 'src';
    Reflect.apply(setAttribute, this, [name, isSource ? loadable(value) : value]);
  };
}
