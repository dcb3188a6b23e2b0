interface ResourceRange {
  readonly handle: unknown;
  readonly offset: number;
  readonly length: number;
}

interface ViewerState {
  readonly status: 'loading' | 'ready' | 'error';
  readonly message?: string;
  /** From 0 to 1. */
  readonly progress?: number;
}

/** `marrovekViewer`: all that a plug-in's page has of the application. Plug-ins are written for its version. */
export interface ViewerBridge {
  readonly version: 1;
  readonly document: { getMeta(): Promise<unknown> };
  readonly resource: {
    /** Gives a handle for the document that the view shows. */
    open(): Promise<unknown>;
    readRange(range: ResourceRange): Promise<unknown>;
    createRangeUrl(handle: unknown): Promise<unknown>;
    close(handle: unknown): Promise<{ readonly ok: boolean }>;
  };
  readonly ui: {
    setState(state: ViewerState): void;
    getTheme(): Promise<unknown>;
  };
}
