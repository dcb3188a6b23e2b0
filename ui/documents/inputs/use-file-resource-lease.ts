/*
 * Leases an address for one file from a shared pool and turns it into render state. Whatever the
 * pool answers is stored together with the lease it was asked for, so rendering can tell the
 * answer to the present request from an earlier one. Reported changes go to the pool by storage
 * identity, while later addresses for the same file arrive through the handle's subscription.
 * Ending the effect aborts its signal, which gives the handle back.
 */
import { useEffect, useState } from 'react';
import { describeError } from '#shared/describe-error.ts';
import type { DataPort } from '../../core/data-port.ts';
import type { WorkspaceContentChange } from '../../core/workspace-content-change.ts';
import { useMadeFor } from '../../kit/hooks/use-made-for.ts';
import { getEditorStorageIdentity } from './editor-storage-identity.ts';
import { acquireFileResource, invalidateFileResources } from './file-resource-pool.ts';

interface FileResourceLeaseOptions {
  readonly dataPort: DataPort;
  readonly enabled: boolean;
  readonly path: string | null | undefined;
  /** Tells which files have changed. */
  readonly refresh?: WorkspaceContentChange | null | undefined;
}

export interface FileResourceLeaseState {
  readonly fileUrl: string | null;
  readonly fileUrlLoading: boolean;
  readonly fileUrlError: string | null;
}

/**
 * An address from which a component can load a file, for as long as it shows the file.
 *
 * @public for components that show a file outside its viewer
 */
export function useFileResourceLease({
  dataPort,
  enabled,
  path,
  refresh = null,
}: FileResourceLeaseOptions): FileResourceLeaseState {
  const identity = getEditorStorageIdentity(dataPort);
  const leasedPath = enabled && path ? path : null;
  const lease = useMadeFor([dataPort, identity, leasedPath], () => ({ identity, path: leasedPath }));
  const [held, setHeld] = useState<HeldUrl | null>(null);

  // Must stand before the effect that acquires: effects of one component run in their order, so a
  // change that comes together with a new path reaches the pool first.
  useEffect(() => {
    if (refresh) invalidateFileResources(identity, refresh);
  }, [identity, refresh]);

  useEffect(() => {
    if (lease.path === null || !dataPort.getFileUrl) return;
    const ending = new AbortController();
    const { signal } = ending;
    const show = (url: string | null): void => {
      const error = url === null ? 'The resource is no longer available.' : null;
      setHeld({ lease, url, error });
    };
    acquireFileResource(dataPort, lease.path, {}, signal).then(
      (handle) => {
        // The pool may answer after the effect has ended. An abort listener added then would not
        // run any more, so the handle has to be given back here.
        if (signal.aborted) {
          handle.revoke();
          return;
        }
        signal.addEventListener('abort', handle.revoke, { once: true });
        handle.subscribe(show);
        show(handle.url || null);
      },
      (error: unknown) => {
        if (signal.aborted) return;
        // An address already held for the same storage and path stays beside the error, so a
        // failed renewal does not blank a file that is on show.
        setHeld((before) => ({ lease, url: urlOf(before, lease), error: describeError(error) }));
      },
    );
    return () => ending.abort();
  }, [dataPort, lease]);

  // Compared by reference, unlike in `urlOf`: a new lease for the same file counts as loading
  // until its own answer is there.
  const isSettled = held?.lease === lease;
  return {
    fileUrl: urlOf(held, lease), // the one before stays until the next is there
    fileUrlLoading: leasedPath !== null && !isSettled,
    fileUrlError: isSettled ? held.error : null,
  };
}

interface Lease {
  readonly identity: string;
  readonly path: string | null;
}

interface HeldUrl {
  readonly lease: Lease;
  readonly url: string | null;
  readonly error: string | null;
}

/**
 * Compares by value, so the old address survives a new lease for the same file, but a change from
 * `a.png` to `b.png` gives null at once.
 */
function urlOf(held: HeldUrl | null, { identity, path }: Lease): string | null {
  return held?.lease.identity === identity && held.lease.path === path ? held.url : null;
}
