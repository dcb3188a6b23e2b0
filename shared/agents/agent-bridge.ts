import { inquiry, request, subscription } from '../bridge-member.ts';
import type { SessionConnection, SessionConnectionRequest } from '../item-hosts/session-connection.ts';
import type { ActivationSnapshot } from './activation/activation-snapshot.ts';
import type { AgentSetupOffer } from './activation/agent-setup-offer.ts';
import type { LocalAgentInstallationId } from './installed/installation-ids.ts';
import type {
  LocalAgentInstallationResult,
  LocalAgentInstallationSnapshot,
} from './installed/installation-snapshot.ts';
import type { AgentLocalConnection } from './installed/local-connection.ts';
import type { ModelConnectionErrorCode } from './models/connection-error.ts';
import type {
  ModelConnectionTarget,
  SaveModelConnectionRequest,
  VerifyModelRequest,
} from './models/connection-requests.ts';
import type { ModelConnectionCandidate, ModelConnectionSnapshot } from './models/model-connections.ts';
import type { ProjectSessionContext } from '../projects/project-session-contract.ts';
import type { AgentAnswers, AgentIpcChannel, AgentRequestOf } from './contract/requests.ts';

type Asked<Channel extends AgentIpcChannel> = AgentRequestOf<Channel> & {
  readonly projectContext: ProjectSessionContext;
};

/** An error text could repeat a key that a server has answered; a code cannot. */
export type ModelConnectionResult<Value> =
  | { readonly ok: true; readonly value: Value }
  | { readonly ok: false; readonly code: ModelConnectionErrorCode };

function agentRequest<Channel extends AgentIpcChannel>(channel: Channel) {
  return request<Asked<Channel>, AgentAnswers[Channel]>(channel);
}

/** Conversations with coding agents. What happens in one arrives over its own port: see `session-snapshot.ts`. */
export const agentBridge = {
  createAgentSession: agentRequest('agent:session-create'),
  /** One that was closed, or whose process has ended. */
  resumeAgentSession: agentRequest('agent:session-resume'),
  closeAgentSession: agentRequest('agent:session-close'),
  /** Prompts, words during a turn, stops, and answers to what the agent asks. */
  dispatchAgentCommand: agentRequest('agent:command-dispatch'),
  compactAgentSession: agentRequest('agent:session-compact'),
  forkAgentSession: agentRequest('agent:session-fork'),
  listAgentSessions: agentRequest('agent:sessions-list'),
  archiveAgentSession: agentRequest('agent:session-archive'),
  deleteAgentSession: agentRequest('agent:session-delete'),
  /** Lets the user choose files or folders of the project. */
  pickAgentWorkspaceReferences: agentRequest('agent:reference-pick-workspace'),
  /** Paths and resources of the project, as prompts name them. */
  resolveAgentWorkspaceReferences: agentRequest('agent:reference-resolve-workspace'),
  revokeAgentAttachments: agentRequest('agent:reference-revoke'),
  connectAgentSession: request<SessionConnectionRequest & { readonly sessionId: string }, SessionConnection>(
    'agent:session-connect',
  ),
};

/** The coding agents that people have installed on this computer. */
export const localAgentBridge = {
  discoverLocalAgentInstallations: request<{ readonly refresh?: boolean }, LocalAgentInstallationSnapshot>(
    'local-agent-installation:discover',
  ),
  /** What is found at once, while the first look waits for the user's shell. */
  onLocalAgentInstallationProgress: subscription<readonly LocalAgentInstallationResult[]>(
    'local-agent-installation:progress',
  ),
  onLocalAgentInstallationsChanged: subscription<LocalAgentInstallationSnapshot>(
    'local-agent-installation:changed',
  ),
  /** Asks the program of an installed agent. A refresh does so whatever is known. */
  discoverAgentLocalConnection: request<
    { readonly agentId: LocalAgentInstallationId; readonly refresh: boolean },
    AgentLocalConnection
  >('agent:local-connections-discover'),
};

/** How such agents get onto this computer. */
export const localAgentSetupBridge = {
  listAgentSetupOffers: inquiry<readonly AgentSetupOffer[]>('local-agent-setup:inspect'),
  localAgentActivation: {
    read: inquiry<ActivationSnapshot>('local-agent-activation:read'),
    start: request<{ readonly setupId: LocalAgentInstallationId }, ActivationSnapshot>(
      'local-agent-activation:start',
    ),
    /** "check" looks for the agent once more, "dismiss" forgets what has ended. */
    act: request<
      { readonly operationId: string; readonly action: 'cancel' | 'check' | 'dismiss' },
      ActivationSnapshot
    >('local-agent-activation:act'),
    openGuide: request<{ readonly setupId: LocalAgentInstallationId }, void>('local-agent-activation:guide'),
    subscribe: subscription<ActivationSnapshot>('local-agent-activation:changed'),
  },
};

/** The servers from which the user has models. */
export const modelConnectionBridge = {
  modelConnections: {
    read: inquiry<ModelConnectionResult<ModelConnectionSnapshot>>('model-connections:read'),
    /** Those that run on this machine. */
    discover: inquiry<ModelConnectionResult<readonly ModelConnectionCandidate[]>>(
      'model-connections:discover',
    ),
    save: request<SaveModelConnectionRequest, ModelConnectionResult<ModelConnectionSnapshot>>(
      'model-connections:save',
    ),
    remove: request<ModelConnectionTarget, ModelConnectionResult<ModelConnectionSnapshot>>(
      'model-connections:remove',
    ),
    refresh: request<{ readonly id: string }, ModelConnectionResult<ModelConnectionSnapshot>>(
      'model-connections:refresh',
    ),
    /** Tries whether agents can work with a model. */
    verify: request<VerifyModelRequest, ModelConnectionResult<ModelConnectionSnapshot>>(
      'model-connections:verify',
    ),
    subscribe: subscription<ModelConnectionSnapshot>('model-connections:changed'),
  },
};
