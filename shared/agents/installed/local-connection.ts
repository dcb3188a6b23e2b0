/** Whether conversations can use an agent of this computer, as far as its program tells. */
export interface AgentLocalConnection {
  /** Null when it does not tell. */
  readonly version: string | null;
  /** It has an account, a key or a model to work with. Not every agent can tell that. */
  readonly isReady: boolean;
  /** What the start of a conversation would fail with; null when nothing is known against it. */
  readonly failureCode: string | null;
  /** When it was asked, in milliseconds since 1970. */
  readonly scannedAt: number;
}
