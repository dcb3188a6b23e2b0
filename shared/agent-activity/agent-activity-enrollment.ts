/** Whether an agent program tells of its file activity. "basic-only" programs cannot. */
export interface AgentActivityProviderStatus {
  readonly providerId: string;
  readonly displayName: string;
  readonly enrollment: 'not-configured' | 'enabled' | 'needs-repair' | 'basic-only';
  /** The application can write the hook itself. */
  readonly configurable: boolean;
}
