/**
 * The browser knows none of the application's own schemes. It loads their addresses from the runtime's server:
 *
 *     marrovek-local://file/TOKEN/a.png  <->  http://marrovek-local.localhost/SECRET/file/TOKEN/a.png
 *
 * Every local program can reach that server; only the session's own pages know its secret.
 */
export interface Transport {
  readonly schemes: readonly string[];
  /**
   * Empty, or a host label with a dot that makes the session a site of its own. Nobody shares its storage and its
   * processes, and the browser can take one that has started already.
   */
  readonly partition: string;
  readonly secret: string;
}

/** Null for an address that the browser can load as it is. */
export function toTransportAddress(transport: Transport, address: string): string | null {
  const url = URL.parse(address);
  const scheme = url?.protocol.slice(0, -1) ?? '';
  if (url === null || !transport.schemes.includes(scheme)) return null;
  const place = url.href.slice(url.protocol.length).replace(/^\/*/, '');
  return transportRoot(transport, scheme) + place;
}

/** The application's own name for an address; any other address comes back as it is. */
export function fromTransportAddress(transport: Transport, address: string): string {
  const scheme = transport.schemes.find((name) => address.startsWith(transportRoot(transport, name)));
  if (scheme === undefined) return address;
  return `${scheme}://${address.slice(transportRoot(transport, scheme).length)}`;
}

/** A policy that names own schemes, so that it also admits where the browser finds them: `img-src marrovek-local:`. */
export function toTransportPolicy(transport: Transport, policy: string): string {
  return transport.schemes.reduce(
    (admitted, scheme) =>
      admitted.replaceAll(` ${scheme}:`, ` ${scheme}: ${new URL(transportRoot(transport, scheme)).origin}`),
    policy,
  );
}

/** For what people may read, such as a log: the same with every address in a text, so that none tells the secret. */
export function hideTransport(transport: Transport, text: string): string {
  return transport.schemes.reduce(
    (hidden, name) => hidden.replaceAll(transportRoot(transport, name), `${name}://`),
    text,
  );
}

function transportRoot({ partition, secret }: Transport, scheme: string): string {
  return `http://${scheme}.${partition}localhost/${secret}/`;
}
