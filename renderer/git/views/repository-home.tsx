/*
 * Shows the name of the hosted repository as a link if it has an address, as plain text if it has
 * none, and nothing without an identity.
 */
import type { ReactNode } from 'react';
import type { GitHostingIdentity } from '#shared/git/workspace-git-status.ts';

interface RepositoryHomeProps {
  readonly identity: GitHostingIdentity | null;
  readonly onOpenAddress: (address: string) => void;
}

/** Names the repository on its server, with a link to its page there. */
export function RepositoryHome({ identity, onOpenAddress }: RepositoryHomeProps): ReactNode {
  if (!identity) return null;
  const { label, href } = identity;
  if (href === null) return <bdi className="git-home">{label}</bdi>;
  return (
    <a
      className="git-home"
      href={href}
      title={href}
      dir="auto"
      onClick={(event) => {
        // Without this the app's own window would follow the link and leave the interface.
        event.preventDefault();
        onOpenAddress(href);
      }}
    >
      {label}
    </a>
  );
}
