import type { LocalAgentInstallationId } from '../installed/installation-ids.ts';

/** An agent that can be used on this computer, installed or not. */
export interface AgentSetupOffer {
  readonly setupId: LocalAgentInstallationId;
  readonly displayName: string;
  readonly publisher: string;
  /** What the application would install itself; null when its maker's guide tells how. */
  readonly version: string | null;
  /** Its maker's application is there, so that the agent itself is likely to be wanted. */
  readonly hasCompanion: boolean;
  /** The application has installed it, and now knows a newer version. */
  readonly hasUpdate: boolean;
}
