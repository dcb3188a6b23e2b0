/** The one description of a local folder that the main process hands to pages and keeps for its windows. */
export interface Workspace {
  readonly id: string;
  readonly name: string;
  /** Absolute, with every symbolic link resolved. */
  readonly path: string;
  readonly status: 'protected' | 'recording' | 'paused';
  /** Present only when git metadata was read. */
  readonly commitCount?: number;
  readonly marrovekGitRemote?: MarrovekGitLocator | null;
  readonly hydrationState: 'loading' | 'metadata' | 'ready' | 'error';
  readonly cloudState: 'local' | 'syncing' | 'synced';
  readonly workspaceInstanceId: string;
  readonly fsIdentity: string;
  readonly markdownDialect?: 'dervalin-mdx';
  /** Why the folder's configuration file could not be read; the folder opens all the same. */
  readonly configError?: string;
  readonly projectId?: string;
}

/** Where the folder's cloud project lives; it never holds a secret. */
export interface MarrovekGitLocator {
  readonly origin: string;
  readonly projectId: string;
  readonly scopeId: string | null;
}
