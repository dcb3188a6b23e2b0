import { createContext } from 'react';
import type { AgentPrompt } from '#shared/agents/contract/display.ts';

/** What the entries of a conversation know of where they stand. */
interface ConversationContextValue {
  readonly agentName: string;
  /** Asks it in other words, where nothing is known of what came since; null for an agent with which that can't be done. */
  readonly askAgain: ((prompt: AgentPrompt) => void) | null;
  /** Takes a prompt that still waits back into the draft. */
  readonly takeBack: (prompt: AgentPrompt) => void;
  /** Of a picture that was sent from here; null for any other. */
  readonly pictureUrl: (referenceId: string) => string | null;
  /** Opens a link outside of the application. */
  readonly openLink: (address: string) => void;
  /** Opens a file of the project; null for what lies elsewhere. */
  readonly fileOpener: (path: string) => (() => void) | null;
}

/** For an entry that stands alone. */
export const NO_CONVERSATION: ConversationContextValue = {
  agentName: '',
  askAgain: null,
  takeBack: () => {},
  pictureUrl: () => null,
  openLink: () => {},
  fileOpener: () => null,
};
export const ConversationContext = createContext(NO_CONVERSATION);
