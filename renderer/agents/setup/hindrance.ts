import { BUILT_IN_AGENT } from '#shared/agents/models/model-lease.ts';

/** What keeps an agent from working, as far as its user can do something about it. */
export type AgentHindrance =
  | 'missing'
  | 'outdated'
  | 'signedOut'
  | 'unconfigured'
  | 'withoutKey'
  | 'withoutModel';

const HINDRANCES = new Map<string, AgentHindrance>([
  ['RUNTIME_NOT_INSTALLED', 'missing'],
  ['RUNTIME_VERSION_UNSUPPORTED', 'outdated'],
  ['RUNTIME_VERSION_UNVERIFIED', 'outdated'],
  ['PROTOCOL_UNAVAILABLE', 'outdated'],
  ['AUTHENTICATION_REQUIRED', 'signedOut'],
  ['RUNTIME_SETUP_REQUIRED', 'unconfigured'],
  ['KEY_REQUIRED', 'withoutKey'],
]);

/** Null for any other failure. */
export function hindranceOf(runtimeId: string, failureCode: string | undefined): AgentHindrance | null {
  const hindrance = HINDRANCES.get(failureCode ?? '') ?? null;
  return hindrance === 'unconfigured' && runtimeId === BUILT_IN_AGENT ? 'withoutModel' : hindrance;
}
