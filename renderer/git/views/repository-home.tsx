import type { ReactNode } from 'react';
import type { GitHostingIdentity } from '#shared/git/workspace-git-status.ts';

/** Names the repository on its server, with a link to its page there. */
export function RepositoryHome({ identity }: { readonly identity: GitHostingIdentity | null }): ReactNode {
  if (!identity) return null;
  const { label, href } = identity;
  return href === null ? (
    <bdi className="git-home">{label}</bdi>
  ) : (
    <a className="git-home" href={href} target="_blank" rel="noreferrer" title={href} dir="auto">
      {label}
    </a>
  );
}
