import type { AppPreviewResult } from '#shared/previews/app-preview-result.ts';

/** Runs the apps of a workspace. Every `path` is that of the file that describes the app. */
export interface AppPreviewController {
  detect?(path: string): Promise<AppPreviewDetectionResult>;
  configure?(request: AppPreviewConfigureRequest): Promise<AppPreviewConfigureResult>;
  start(path: string): Promise<AppPreviewResult>;
  restart?(path: string): Promise<AppPreviewResult>;
  stop?(path: string): Promise<AppPreviewResult>;
  getLogs?(path: string): Promise<string>;
  /** Starts the app if it does not run, and opens its address in the browser. */
  openExternal?(path: string): Promise<void>;
  /** Tells of every app of the host; the returned function ends it. */
  subscribeRuntime?(listener: (state: AppPreviewResult) => void): () => void;
}

/** Ways to run the app, the best first. */
export interface AppPreviewDetectionResult {
  readonly projects: readonly AppPreviewProjectCandidate[];
  readonly htmlFiles: readonly AppPreviewHtmlCandidate[];
}

export type AppPreviewPackageManager = 'npm' | 'pnpm' | 'yarn' | 'bun';

export interface AppPreviewProjectCandidate {
  readonly id: string;
  readonly cwd: string;
  readonly directoryLabel: string;
  /** A script of the folder's package. */
  readonly script: string;
  readonly packageManager: AppPreviewPackageManager;
  readonly framework: string;
  readonly command: readonly string[];
  readonly commandLabel: string;
  readonly score: number;
}

export interface AppPreviewHtmlCandidate {
  readonly path: string;
  readonly label: string;
}

export type AppPreviewSetup =
  | {
      readonly kind: 'local-server';
      readonly cwd: string;
      readonly command: readonly string[];
      /** Opened once the server runs. */
      readonly url?: string;
    }
  | { readonly kind: 'static-file'; readonly path: string }
  | { readonly kind: 'existing-url'; readonly url: string };

export interface AppPreviewConfigureRequest {
  readonly path: string;
  readonly name: string;
  readonly setup: AppPreviewSetup;
  /** The text that the user started from: the file is written only while it still holds exactly this. */
  readonly expectedContent: string;
}

export interface AppPreviewConfigureResult {
  readonly content: string;
  readonly version?: string | null;
}
