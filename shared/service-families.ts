import {
  agentActivity,
  agents,
  itemExecutions,
  localAgents,
  modelConnections,
  terminals,
} from './agents/agent-families.ts';
import { isBridgeMember, type BridgeTable, type MembersOf } from './bridge-member.ts';
import {
  appPreviews,
  databasePreviews,
  diagrams,
  feedback,
  markdownFormat,
  telemetry,
  updates,
  viewerPacks,
  webEmbeds,
} from './previews/content-families.ts';
import { cloud, git, gitAutoCommit } from './git/git-families.ts';
import { sessionConnectionBridge } from './item-hosts/session-connection-bridge.ts';

/**
 * Families whose service not every build has. The main process names those that it answers in the arguments of the
 * bridge, by the keys of this table; the members of all others do not exist in the page.
 */
export const SERVICE_FAMILIES = {
  agents,
  'item-executions': itemExecutions,
  'session-connections': sessionConnectionBridge,
  terminals,
  'agent-activity': agentActivity,
  'local-agents': localAgents,
  'model-connections': modelConnections,
  git,
  'git-auto-commit': gitAutoCommit,
  cloud,
  diagrams,
  'web-embeds': webEmbeds,
  'markdown-format': markdownFormat,
  'database-previews': databasePreviews,
  'app-previews': appPreviews,
  'external-viewer-packs': viewerPacks,
  telemetry,
  updates,
  feedback,
} satisfies Record<string, BridgeTable>;

type Joined<Union> = (Union extends unknown ? (part: Union) => void : never) extends (
  whole: infer Whole,
) => void
  ? Whole
  : never;

export type ServiceBridge = MembersOf<Joined<(typeof SERVICE_FAMILIES)[keyof typeof SERVICE_FAMILIES]>>;

/** A service that answers the first channel of its family answers all. */
export function listBridgeArguments(isAnswered: (channel: string) => boolean): readonly string[] {
  return Object.entries(SERVICE_FAMILIES)
    .filter(([, table]) => isAnswered(firstChannel(table)))
    .map(([name]) => familyArgument(name));
}

export function familyArgument(name: string): string {
  return `--marrovek-${name}=1`;
}

function firstChannel(table: BridgeTable): string {
  const [first] = Object.values(table);
  if (first === undefined) return '';
  return isBridgeMember(first) ? first.channel : firstChannel(first);
}
