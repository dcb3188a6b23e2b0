export type RepositoryProvider = 'github' | 'gitlab';

/** The services from which a project can be cloned. */
export const REPOSITORY_PROVIDERS: Readonly<
  Record<RepositoryProvider, { readonly label: string; readonly host: string }>
> = {
  github: { label: 'GitHub', host: 'github.com' },
  gitlab: { label: 'GitLab', host: 'gitlab.com' },
};

interface RepositoryAddress {
  readonly provider: RepositoryProvider;
  /** Of the path, still unchecked; the last one names the repository. */
  readonly segments: readonly string[];
}

/** git@host:owner/repository.git */
const SHORT_ADDRESS = /^git@(?<host>[^/:]+):(?<path>(?:[\w.-]+\/)+[\w.-]+)\/?$/i;
/** The text is read as git reads it. A URL parser forgives much, and would find another host in some texts. */
const FULL_ADDRESS =
  /^(?:https:\/\/(?<host>[^/:@]+)(?::443)?|ssh:\/\/(?:git@)?(?<sshHost>[^/:@]+))(?<path>\/[^?#]*)?$/i;

/** Recognises an address to clone from. One with a password, a port, a query or another host is not supported. */
export function parseRepositoryAddress(address: string): RepositoryAddress | 'malformed' | 'unsupported' {
  const match = SHORT_ADDRESS.exec(address) ?? FULL_ADDRESS.exec(address);
  const { host, sshHost, path = '' } = match?.groups ?? {};
  const provider = findProvider(host ?? sshHost);
  if (provider) return { provider, segments: path.split('/').filter(Boolean) };
  return URL.canParse(address) ? 'unsupported' : 'malformed';
}

function findProvider(host = ''): RepositoryProvider | undefined {
  const providers = Object.keys(REPOSITORY_PROVIDERS) as RepositoryProvider[];
  return providers.find((provider) => REPOSITORY_PROVIDERS[provider].host === host.toLowerCase());
}
