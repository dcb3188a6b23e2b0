import { agentActivityBridge } from './agent-activity/agent-activity-bridge.ts';
import type { AgentAttachmentBridge } from './agents/agent-attachment-bridge.ts';
import {
  agentBridge,
  localAgentBridge,
  localAgentSetupBridge,
  modelConnectionBridge,
} from './agents/agent-bridge.ts';
import { isBridgeMember, type BridgeTable, type MembersOf } from './bridge-member.ts';
import { cloudAccountBridge } from './cloud/cloud-account-bridge.ts';
import { cloudPublishingBridge } from './cloud/cloud-publishing-bridge.ts';
import { feedbackBridge } from './feedback/feedback-bridge.ts';
import { gitAutoCommitBridge, gitBridge } from './git/git-bridge.ts';
import { itemExecutionBridge } from './item-hosts/item-execution-bridge.ts';
import { viewerPackBridge } from './plug-ins/viewer-pack-bridge.ts';
import {
  appPreviewBridge,
  databasePreviewBridge,
  diagramBridge,
  markdownFormatBridge,
  webEmbedBridge,
} from './previews/preview-bridge.ts';
import { telemetryBridge } from './telemetry/telemetry-bridge.ts';
import { terminalBridge } from './terminals/terminal-bridge.ts';
import { updateBridge } from './updates/update-bridge.ts';

/**
 * The tables whose service not every build has. The main process names those that it answers in the arguments of the
 * bridge, by the keys used here; the page asks `hasService` before it uses their members.
 */
export const SERVICE_FAMILIES = {
  agents: agentBridge,
  'item-executions': itemExecutionBridge,
  terminals: terminalBridge,
  'agent-activity': agentActivityBridge,
  'local-agents': localAgentBridge,
  'local-agent-setup': localAgentSetupBridge,
  'model-connections': modelConnectionBridge,
  git: gitBridge,
  'git-auto-commit': gitAutoCommitBridge,
  'cloud-account': cloudAccountBridge,
  'cloud-publishing': cloudPublishingBridge,
  diagrams: diagramBridge,
  'web-embeds': webEmbedBridge,
  'markdown-format': markdownFormatBridge,
  'database-previews': databasePreviewBridge,
  'app-previews': appPreviewBridge,
  'external-viewer-packs': viewerPackBridge,
  telemetry: telemetryBridge,
  updates: updateBridge,
  feedback: feedbackBridge,
} satisfies Record<string, BridgeTable>;

type Joined<Union> = (Union extends unknown ? (part: Union) => void : never) extends (
  whole: infer Whole,
) => void
  ? Whole
  : never;

export type ServiceName = keyof typeof SERVICE_FAMILIES;

type Families = { readonly [Name in ServiceName]: MembersOf<(typeof SERVICE_FAMILIES)[Name]> } & {
  readonly agents: AgentAttachmentBridge;
};

/** What the page gets with all of these services. */
export type ServiceMembers<Name extends ServiceName = ServiceName> = Joined<Families[Name]>;

/** Counts a service as there when the first line of its table is answered: it answers all of them, or none. */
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
