/** The coding agents that can be installed on this computer beside the application. */
export const LOCAL_AGENT_INSTALLATION_IDS = [
  'codex',
  'claude',
  'cursor',
  'opencode',
  'pi',
  'workbuddy-china',
  'workbuddy-international',
  'hermes',
] as const;

export type LocalAgentInstallationId = (typeof LOCAL_AGENT_INSTALLATION_IDS)[number];

export function isLocalAgentInstallationId(value: unknown): value is LocalAgentInstallationId {
  return LOCAL_AGENT_INSTALLATION_IDS.some((id) => id === value);
}
