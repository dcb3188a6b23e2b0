import { createContext } from 'react';

/** What the entries of a conversation know of where they stand. */
interface ConversationContextValue {
  readonly agentName: string;
  /** Opens a link outside of the application. */
  readonly openLink: (address: string) => void;
  /** Opens a file of the project; null for what lies elsewhere. */
  readonly fileOpener: (path: string) => (() => void) | null;
}

export const ConversationContext = createContext<ConversationContextValue>({
  agentName: '',
  openLink: () => {},
  fileOpener: () => null,
});
