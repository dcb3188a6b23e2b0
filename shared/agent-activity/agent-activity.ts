/** What an agent in a terminal does at the moment. Events with the same `activityId` tell of one and the same thing. */
export interface AgentActivityEvent {
  readonly activityId: string;
  readonly providerId: string;
  /** The project of the terminal: a window can have several, with files of the same name. */
  readonly workspaceRoot: string;
  readonly phase: 'started' | 'completed' | 'failed' | 'cancelled';
  readonly operation:
    | 'file.read'
    | 'file.search'
    | 'file.write'
    | 'file.delete'
    | 'file.move'
    | 'command'
    | 'subagent'
    | 'tool';
  /** The files that it is at, relative to the project. */
  readonly files: readonly string[];
  /** In milliseconds since the epoch. */
  readonly occurredAt: number;
}

/** What reporting may cost, from the hook of an agent to the page. */
export const AGENT_ACTIVITY_LIMITS = Object.freeze({
  /** One report, with the line feed that ends it. */
  frameBytes: 64 * 1024,
  pathLength: 4096,
  targetsPerActivity: 32,
  activeClaimsPerWindow: 256,
  /** What is never told to have ended counts as ended after this time. */
  activeClaimLeaseMs: 120_000,
  /** How long one still sees who has just been there. */
  completedLingerMs: 4000,
});
