export type SyncService = 'github' | 'custom' | 'marrovek';

/** Where a project's history lives, as the project itself says. Its file may hold more, and that stays in it. */
export interface MarrovekWorkspaceConfig {
  readonly version: 3;
  readonly sync: {
    readonly sourceOfTruth: {
      readonly service: SyncService;
      readonly remote: string | null;
      readonly branch: string | null;
    };
  };
  /** What the application follows. */
  readonly git: { readonly primaryRemote: string | null; readonly watchedBranch: string | null };
  readonly backup: {
    readonly enabled: boolean;
    readonly service: SyncService;
    readonly remote: string | null;
    readonly branch: string | null;
  };
  readonly updatedAt?: string;
}
