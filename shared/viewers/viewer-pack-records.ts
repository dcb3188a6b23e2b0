/** A plug-in that shows documents which no built-in viewer can, as the main process tells the page of it. */
export interface ViewerPackContribution {
  /** Lower-case letters, digits, dots and hyphens. */
  readonly pluginId: string;
  readonly publisher: string;
  readonly version: string;
  readonly label: string;
  readonly enabled: boolean;
  readonly contentHash: string;
  readonly formats: readonly ViewerPackFormat[];
}

export interface ViewerPackFormat {
  /** In any letter case, with or without the dot. */
  readonly extensions: readonly string[];
  readonly mimeTypes: readonly string[];
}

export interface ViewerPackSnapshot {
  /** Grows with every change. */
  readonly sequence: number;
  readonly contributions: readonly ViewerPackContribution[];
}
