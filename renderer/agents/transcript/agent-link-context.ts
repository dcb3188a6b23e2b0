import { createContext } from 'react';

/** Opens a link outside of the application. */
export const AgentLinkContext = createContext<(address: string) => void>(() => {});
