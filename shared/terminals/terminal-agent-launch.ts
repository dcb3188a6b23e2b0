/** An agent that was found on this machine, and how it is started. */
export interface TerminalAgentLaunch {
  readonly displayName: string;
  readonly executablePath: string;
  readonly args: readonly string[];
  /** The variables that the user's own terminal would give it. */
  readonly environment: Readonly<Record<string, string | undefined>>;
}
