import type { Transport } from './transport-address.ts';

/** What the runtime tells its scripts in a page; each of them finds it as `marrovekSetup`. */
export interface PageSetup {
  /** Null in frames that show somebody else's content. */
  readonly transport: Transport | null;
  readonly developerTools: boolean;
  readonly webgl: boolean;
  readonly mac: boolean;
}
export interface BridgeSetup extends PageSetup {
  /** How deep the frame with the bridge lies: 0 for a window's page, 1 for a view that is laid over it. */
  readonly depth: number;
  readonly arguments: readonly string[];
  readonly names: {
    readonly ticket: string;
    readonly newWindow: string;
    readonly input: string;
    readonly rightsEnded: string;
    readonly files: string;
    readonly spendPress: string;
  };
}
