import { hash, randomBytes, timingSafeEqual } from 'node:crypto';
import type { HookFrame } from '#shared/agent-activity/hook-frame.ts';
import type { ActivitySession } from './agent-activity-service.ts';

/** Which terminals may report. Each has a token of its own, which is known to its processes alone. */
export interface HookSessionAuth {
  /** Answers the token. `providerId` is null for a shell, where any agent can be started. */
  issue(session: ActivitySession, providerId: string | null): string;
  /** The terminal that a report comes from; null when it comes from elsewhere. */
  verify(frame: HookFrame): ActivitySession | null;
  /** Answers the terminal, if it could report. */
  revoke(terminalSessionId: string): ActivitySession | null;
}

interface IssuedToken {
  readonly session: ActivitySession;
  readonly providerId: string | null;
  readonly digest: Buffer;
  readonly expiresAt: number;
}

const TOKEN_BYTES = 32;
const TOKEN_MS = 12 * 60 * 60 * 1_000;

export function createHookSessionAuth(): HookSessionAuth {
  const issued = new Map<string, IssuedToken>();

  return Object.freeze({
    issue(session: ActivitySession, providerId: string | null) {
      const token = randomBytes(TOKEN_BYTES).toString('base64url');
      const expiresAt = Date.now() + TOKEN_MS;
      issued.set(session.terminalSessionId, { session, providerId, digest: digestOf(token), expiresAt });
      return token;
    },
    verify({ terminalSessionId, providerId, token }: HookFrame) {
      const known = issued.get(terminalSessionId);
      const isExpected =
        known && known.expiresAt > Date.now() && (known.providerId ?? providerId) === providerId;
      return isExpected && timingSafeEqual(digestOf(token), known.digest) ? known.session : null;
    },
    revoke(terminalSessionId: string) {
      const session = issued.get(terminalSessionId)?.session ?? null;
      issued.delete(terminalSessionId);
      return session;
    },
  });
}

function digestOf(token: string): Buffer {
  return hash('sha256', token, 'buffer');
}
