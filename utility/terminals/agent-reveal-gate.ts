import { AGENT_STARTS } from './shell-launch.ts';

/**
 * Keeps an agent's terminal back until the agent has drawn its screen, so that nobody sees the shell which starts it.
 */
export interface AgentRevealGate {
  observe(output: string): void;
  open(): void;
  /** Completes when the agent is to be seen, at the latest after a while. */
  readonly opened: Promise<void>;
}

const LONGEST_WAIT_MS = 2_400;
/** So much is no longer a prompt. */
const VISIBLE_LENGTH = 384;
/** The alternate screen, a hidden cursor, a cleared screen. */
const DRAWING = ['\x1b[?1049h', '\x1b[?25l', '\x1b[2J'];

export function createAgentRevealGate(): AgentRevealGate {
  const { promise: opened, resolve: open } = Promise.withResolvers<void>();
  const timer = setTimeout(open, LONGEST_WAIT_MS);
  void opened.then(() => clearTimeout(timer));
  let seen = '';

  function observe(output: string): void {
    seen = (seen + output).slice(-8_192);
    const start = process.platform === 'win32' ? 0 : seen.indexOf(AGENT_STARTS);
    if (start === -1) return;
    const drawn = seen.slice(start + AGENT_STARTS.length);
    if (drawn.length >= VISIBLE_LENGTH || DRAWING.some((sequence) => drawn.includes(sequence))) open();
  }

  return Object.freeze({ observe, open, opened });
}
