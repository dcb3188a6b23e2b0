import type { DesktopRuntime } from '#runtime/port.ts';
import { codedError, type CodedError } from '#shared/coded-error.ts';

/** Nobody starts processes without end: each host holds a lease from before it starts until all of it is gone. */
export interface ItemHostBudget {
  readonly policy: ItemHostPolicy;
  /** Fails when there is no room. */
  reserve(identity: HostIdentity): HostLease;
  snapshot(): readonly LeaseEntry[];
}

export interface HostIdentity {
  readonly key: string;
  /** The page id of the window. */
  readonly ownerId: number;
  readonly projectId: string;
  readonly kind: 'agent' | 'terminal';
}

export interface HostLease {
  /** `onExceeded` ends the process. */
  bindProcess(pid: number, onExceeded: (error: CodedError) => void): void;
  release(): void;
}

export type ItemHostPolicy = typeof itemHostBudgetDefaults;

interface LeaseEntry extends HostIdentity {
  /** 0 until measured. */
  rss: number;
  busySamples: number;
  failed: boolean;
  process: { readonly pid: number; readonly onExceeded: (error: CodedError) => void } | null;
}

const MIB = 1024 * 1024;
const SAMPLE_MS = 2_000;

export const itemHostBudgetDefaults = Object.freeze({
  application: 24,
  window: 16,
  /** Of one window. */
  project: 12,
  /** One for each tab. They are small: what agents may take is counted without them. */
  projectTerminals: 32,
  utilityRssBytes: 768 * MIB,
  applicationRssBytes: 4_096 * MIB,
  windowRssBytes: 3_072 * MIB,
  projectRssBytes: 2_048 * MIB,
  /** What a process counts for until it takes more. */
  reservationBytes: 128 * MIB,
  sustainedCpuPercent: 95,
  /** In a row. Time would not do: a computer that has slept has measured nothing. */
  sustainedCpuSamples: 15,
  startupTimeoutMs: 30_000,
  /** In a row, each without a word from the host. */
  missedHeartbeats: 8,
  closeTimeoutMs: 10_000,
});

export function createItemHostBudget(
  readUsage: DesktopRuntime['usage'],
  limits: Partial<ItemHostPolicy> = {},
): ItemHostBudget {
  const policy = Object.freeze({ ...itemHostBudgetDefaults, ...limits });
  const leases = new Map<string, LeaseEntry>();
  let sampler: NodeJS.Timeout | undefined;

  /** Whom an agent shares its memory with, from the smallest circle to the largest. */
  const circlesOf = ({ ownerId, projectId }: HostIdentity) => {
    const all = [...leases.values()].filter(({ kind }) => kind === 'agent');
    const inWindow = all.filter((lease) => lease.ownerId === ownerId);
    const inProject = inWindow.filter((lease) => lease.projectId === projectId);
    return [
      { members: inProject, most: policy.project, mostBytes: policy.projectRssBytes },
      { members: inWindow, most: policy.window, mostBytes: policy.windowRssBytes },
      { members: all, most: policy.application, mostBytes: policy.applicationRssBytes },
    ];
  };
  const bytesOf = (members: readonly LeaseEntry[]) =>
    members.reduce((sum, { rss }) => sum + Math.max(rss, policy.reservationBytes), 0);

  function isFull(identity: HostIdentity): boolean {
    if (identity.kind === 'agent') {
      return circlesOf(identity).some(
        ({ members, most, mostBytes }) =>
          members.length >= most || bytesOf(members) + policy.reservationBytes > mostBytes,
      );
    }
    const terminals = [...leases.values()].filter(
      ({ kind, ownerId, projectId }) =>
        kind === 'terminal' && ownerId === identity.ownerId && projectId === identity.projectId,
    );
    return terminals.length >= policy.projectTerminals;
  }

  function reserve(identity: HostIdentity): HostLease {
    if (leases.has(identity.key)) {
      throw codedError('HOST_DUPLICATE', 'An instance already owns this resource lease.');
    }
    if (isFull(identity)) {
      const message = 'Instance process capacity is exhausted. Close an unused tab and try again.';
      throw codedError('HOST_BUDGET_EXHAUSTED', message);
    }
    const entry: LeaseEntry = { ...identity, rss: 0, busySamples: 0, failed: false, process: null };
    leases.set(identity.key, entry);

    return Object.freeze({
      bindProcess(pid: number, onExceeded: (error: CodedError) => void) {
        entry.process = { pid, onExceeded };
        sampler ??= setInterval(sample, SAMPLE_MS).unref();
      },
      release() {
        if (leases.get(identity.key) !== entry) return;
        leases.delete(identity.key);
        if (leases.size > 0) return;
        clearInterval(sampler);
        sampler = undefined;
      },
    });
  }

  function sample(): void {
    const usage = new Map(readUsage().map((one) => [one.pid, one]));
    for (const lease of leases.values()) {
      const measured = lease.process && usage.get(lease.process.pid);
      if (!measured || lease.failed) continue;
      lease.rss = measured.residentBytes;
      // A flood of output rightly keeps a terminal busy for as long as it lasts.
      const isBusy = lease.kind !== 'terminal' && measured.cpuPercent >= policy.sustainedCpuPercent;
      lease.busySamples = isBusy ? lease.busySamples + 1 : 0;
      const message = 'This instance exceeded its sustained process resource budget.';
      if (lease.rss > policy.utilityRssBytes) fail(lease, codedError('HOST_MEMORY_BUDGET', message));
      else if (lease.busySamples > policy.sustainedCpuSamples)
        fail(lease, codedError('HOST_CPU_BUDGET', message));
    }
    relievePressure();
  }

  /** Ends the largest process, and no second one before that is gone. */
  function relievePressure(): void {
    const pressed = [...leases.values()].filter(
      (lease) =>
        lease.kind === 'agent' &&
        circlesOf(lease).some(({ members, mostBytes }) => bytesOf(members) > mostBytes),
    );
    if (pressed.some(({ failed }) => failed)) return;
    const [largest] = pressed.filter((lease) => lease.process).toSorted((one, other) => other.rss - one.rss);
    const message = 'This instance exceeded the available project process memory budget.';
    if (largest) fail(largest, codedError('HOST_AGGREGATE_MEMORY_BUDGET', message));
  }

  function fail(lease: LeaseEntry, error: CodedError): void {
    lease.failed = true;
    lease.process?.onExceeded(error);
  }

  return Object.freeze({
    policy,
    reserve,
    snapshot: () => [...leases.values()].map((lease) => ({ ...lease })),
  });
}
