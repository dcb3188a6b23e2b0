import { randomUUID } from 'node:crypto';

export interface ModelLeaseRecord {
  /** Who holds it. */
  readonly scope: string;
  readonly connectionId: string;
  /** Completes when nobody uses the connection any longer. */
  readonly onRevoke: () => Promise<unknown> | void;
}

/** Who works with which connection. */
export function createModelLeases() {
  const leases = new Map<string, ModelLeaseRecord>();

  function end(matches: (lease: ModelLeaseRecord) => boolean): readonly ModelLeaseRecord[] {
    const ended = [...leases].filter(([, lease]) => matches(lease));
    for (const [id] of ended) leases.delete(id);
    return ended.map(([, lease]) => lease);
  }

  return Object.freeze({
    grant(lease: ModelLeaseRecord): string {
      const id = randomUUID();
      leases.set(id, lease);
      return id;
    },
    isHeld(id: string, scope: string, connectionId: string): boolean {
      const lease = leases.get(id);
      return lease?.scope === scope && lease.connectionId === connectionId;
    },
    release(id: string, scope: string): void {
      if (leases.get(id)?.scope === scope) leases.delete(id);
    },
    releaseScope: (scope: string) => void end((lease) => lease.scope === scope),
    /** Ends those of a connection at once. Answers whether all holders have cleaned up. */
    async revoke(connectionId: string): Promise<boolean> {
      const revoked = end((lease) => lease.connectionId === connectionId);
      const cleanups = await Promise.allSettled(revoked.map(async ({ onRevoke }) => onRevoke()));
      return cleanups.every(({ status }) => status === 'fulfilled');
    },
  });
}
