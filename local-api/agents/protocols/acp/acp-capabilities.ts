/*
 * Turns what a connected agent announced about itself into the one record of abilities that the
 * rest of the program reads. Session, prompt and MCP capabilities are reduced to a few booleans,
 * and each of these feeds several fields, so that related answers agree. The other fields are
 * mostly constants, the same for whichever agent is asked. Nothing is requested or remembered
 * here: the result depends on the arguments alone.
 */
import type { AgentCapabilities } from '#shared/agents/contract/runtime.ts';
import { fieldsOf } from '#shared/fields.ts';
import type { AcpClient } from './acp-client.ts';
import { canListSessions } from './acp-history.ts';
import { ACP_IMAGE_MAX_BYTES, ACP_IMAGE_MIME_TYPES } from './acp-prompt.ts';

/**
 * The limits below come to 25 * 1,048,576 = 26,214,400 bytes, for one reference and for all
 * together, so a single file of that size uses up the total.
 */
const MIB = 1024 * 1024;

/** What an agent can do, by what it says of itself. */
export function acpCapabilities(
  agent: AcpClient['agent'],
  { id, asksQuestions }: { readonly id: string; readonly asksQuestions: boolean },
): AgentCapabilities {
  const { capabilities } = agent;
  const { resume, fork } = fieldsOf(capabilities['sessionCapabilities']);
  const { image } = fieldsOf(capabilities['promptCapabilities']);
  const { http, sse } = fieldsOf(capabilities['mcpCapabilities']);
  const canLoad = capabilities['loadSession'] === true;
  // Either way of opening will do, but only loading replays the history. With `resume: {}` and no
  // `loadSession`, `exactOpen` is 'supported' while `hydration` stays 'unsupported'.
  const canOpen = canLoad || isSet(resume);
  const canList = canListSessions(agent);
  const acceptsImages = image === true;
  // `revision` changes with the id, the protocol version or picture support only: id 'x', version
  // 1 and pictures give 'x-acp:1:image1'.
  return {
    streamingText: true,
    structuredToolEvents: true,
    commandOutputStreaming: true,
    fileChangeEvents: true,
    manualApprovals: true,
    structuredQuestions: asksQuestions,
    resume: canOpen,
    fork: isSet(fork),
    steer: false,
    queue: true,
    attachments: acceptsImages,
    contextReferences: true,
    modelSelection: true,
    modeSelection: true,
    slashCommands: true,
    sessionHistory: canList || canOpen,
    usage: true,
    accountState: true,
    skills: true,
    mcp: http === true || sse === true,
    compaction: false,
    revision: `${id}-acp:${agent.protocolVersion}:image${acceptsImages ? 1 : 0}`,
    protocol: { name: 'acp', version: agent.protocolVersion, agentVersion: agent.version },
    constraints: {
      modelSwitch: 'turn-boundary',
      modeSwitch: 'turn-boundary',
      forkRequiresIdle: true,
      compactionRequiresIdle: true,
    },
    history: {
      discovery: canList ? 'paged' : 'unsupported',
      exactOpen: canOpen ? 'supported' : 'unsupported',
      hydration: canLoad ? 'push-replay' : 'unsupported',
    },
    recovery: {
      strategy: canOpen ? 'snapshot-reload' : 'unsupported',
      activeExecution: 'outcome-unknown',
      atomicHandoff: false,
    },
    referenceInputs: {
      schemaVersion: 1,
      workspace: { crossRoots: true, files: true, directories: true },
      attachments: {
        image: { accepted: acceptsImages, mimeTypes: ACP_IMAGE_MIME_TYPES, maxBytes: ACP_IMAGE_MAX_BYTES },
        text: { accepted: true },
        audio: { accepted: false },
        video: { accepted: false },
        binary: { accepted: true },
      },
      limits: { maxCount: 32, maxBytesPerReference: 25 * MIB, maxTotalBytes: 25 * MIB },
      steer: false,
      attachmentOnly: false,
    },
  } as AgentCapabilities;
}

/**
 * An empty object counts as set, since a capability may be announced as `{}` without details; so
 * would 0 or an empty string.
 */
function isSet(value: unknown): boolean {
  return value !== undefined && value !== null && value !== false;
}
