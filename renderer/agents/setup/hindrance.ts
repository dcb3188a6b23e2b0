import type { Failure } from '#shared/coded-error.ts';
import { BUILT_IN_AGENT } from '#shared/agents/models/model-lease.ts';

/** What keeps an agent from working, as far as its user can do something about it. */
export type AgentHindrance =
  | 'missing'
  | 'outdated'
  | 'broken'
  | 'signedOut'
  | 'unconfigured'
  | 'withoutKey'
  | 'withoutModel'
  | 'unverified';

const HINDRANCES = new Map<string, AgentHindrance>([
  ['RUNTIME_NOT_INSTALLED', 'missing'],
  ['RUNTIME_VERSION_UNSUPPORTED', 'outdated'],
  ['RUNTIME_VERSION_UNVERIFIED', 'outdated'],
  ['PROTOCOL_UNAVAILABLE', 'outdated'],
  ['PROGRAM_BROKEN', 'broken'],
  ['AUTHENTICATION_REQUIRED', 'signedOut'],
  ['RUNTIME_SETUP_REQUIRED', 'unconfigured'],
  ['KEY_REQUIRED', 'withoutKey'],
  ['MODEL_VERIFICATION_REQUIRED', 'unverified'],
]);

/** Null for any other failure. */
export function hindranceOf(runtimeId: string, failureCode: string | undefined): AgentHindrance | null {
  const hindrance = HINDRANCES.get(failureCode ?? '') ?? null;
  return hindrance === 'unconfigured' && runtimeId === BUILT_IN_AGENT ? 'withoutModel' : hindrance;
}

/** Failures whose own words say more than ours. */
const TELLING: readonly unknown[] = ['PROTOCOL_UNAVAILABLE', 'PROGRAM_BROKEN', 'RUNTIME_VERSION_UNSUPPORTED'];

/** In small print, for whoever looks into it. */
export function detailOfHindrance({ code = '', message }: Failure): string {
  return TELLING.includes(code) ? `${message} (${code})` : code;
}
