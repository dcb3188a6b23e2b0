import { hasService } from '#shared/has-service.ts';
import { createFilePresence } from './agent-file-presence.ts';

const desktop = globalThis.marrovekDesktop;

/** Which agents work on which files; null while there is no service that reports it. */
export const agentFilePresenceStore =
  desktop && hasService(desktop, 'agent-activity') ? createFilePresence(desktop) : null;
