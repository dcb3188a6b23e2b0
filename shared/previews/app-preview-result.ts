export type AppPreviewStatus = 'starting' | 'running' | 'stopped' | 'error';

/**
 * The state of one app preview. A reader drops states that arrive late: those of a lower `generation` than it has
 * seen, and within one runtime those whose `sequence` is not higher.
 */
export interface AppPreviewResult {
  /** Names one running instance; null for an app that was never started. */
  readonly runtimeId?: string | null;
  readonly appId: string;
  readonly name: string;
  readonly status: AppPreviewStatus;
  /** The file that describes the app. */
  readonly path: string;
  readonly url: string | null;
  readonly port: number | null;
  readonly command: readonly string[] | null;
  readonly cwd: string | null;
  readonly message: string | null;
  readonly logs: string | null;
  /** Grows with every new runtime of the app. */
  readonly generation?: number;
  /** Grows with every state of one runtime. */
  readonly sequence?: number;
  /** Why the app stopped or failed. */
  readonly reason?: 'cancelled' | 'preflight' | 'process-exit' | 'health-timeout' | 'unknown' | null;
  readonly exitCode?: number | null;
}
