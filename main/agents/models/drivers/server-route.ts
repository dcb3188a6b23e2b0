import { readFile } from 'node:fs/promises';
import https from 'node:https';
import { getCACertificates } from 'node:tls';
import type { Environment } from '#local-api/programs/process-invocation.ts';
import { isLoopbackHost } from '#shared/agents/models/model-address.ts';

/** Reads the variables that programs have which the user starts in a terminal. */
export type ReadEnvironment = () => Promise<Environment>;

const PROXY = /^(?:https?|no)_proxy$/iu;

/**
 * How a server is reached: directly on this machine, elsewhere as the user's other programs do it. A proxy passes on what it
 * cannot read, since only encrypted addresses lead elsewhere. Companies often have certificates of their own.
 */
export async function findServerRoute(
  address: string,
  readEnvironment: ReadEnvironment,
): Promise<https.RequestOptions> {
  const { protocol, hostname } = new URL(address);
  if (protocol !== 'https:') return { agent: false };
  const environment = await readEnvironment();
  const proxies = Object.entries(environment).filter(([name]) => PROXY.test(name));
  const proxyEnv = isLoopbackHost(hostname) ? {} : Object.fromEntries(proxies);
  const further = environment['NODE_EXTRA_CA_CERTS'];
  const own = further ? await readFile(further, 'utf8').catch(() => null) : null;
  const ca = [
    ...getCACertificates('bundled'),
    ...getCACertificates('system'),
    ...(own === null ? [] : [own]),
  ];
  return { agent: new https.Agent({ proxyEnv, ca }) };
}
