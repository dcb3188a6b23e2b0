import { isLoopbackHost } from '#shared/agents/models/model-address.ts';
import { Agent, EnvHttpProxyAgent, install, setGlobalDispatcher } from 'undici';

/**
 * Takes over how this program reaches its server. A model on this machine may need many minutes before its first word, when
 * it is loaded or reads a long prompt: the user sees the time run, and can stop it. Any other server may only be reached
 * through the user's proxy, which passes on what it cannot read.
 */
export function openModelTransport(baseUrl: string): void {
  const isLocal = isLoopbackHost(new URL(baseUrl).hostname);
  install(); // Node's own `fetch` knows another kind of dispatcher
  setGlobalDispatcher(isLocal ? new Agent({ headersTimeout: 0, bodyTimeout: 0 }) : new EnvHttpProxyAgent());
}
