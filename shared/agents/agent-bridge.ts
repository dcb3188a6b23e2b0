import { inquiry, message, request, subscription } from '../bridge-member.ts';
import type { SessionConnection, SessionConnectionRequest } from '../item-hosts/session-connection.ts';
import type { LocalAgentInstallationSnapshot } from './installed/installation-snapshot.ts';
import type { AgentActivityEvent, AgentActivitySnapshot } from './agent-activity.ts';
import type { AgentActivityEnrollmentSnapshot } from './agent-activity-enrollment.ts';

const command = (kind: 'start' | 'steer' | 'interrupt' | 'approval' | 'question') =>
  request<object>('agent:command-dispatch', (given) => ({ ...given, kind }));

/** Conversations with coding agents. */
export const agentBridge = {
  discoverAgentProviders: request('agent:providers-discover'),
  discoverLocalAgentConnections: request('agent:local-connections-discover'),
  listAgentModels: request('agent:models-list'),
  readAgentAccount: request('agent:account-read'),

  createAgentSession: request('agent:session-create'),
  resumeAgentSession: request('agent:session-resume'),
  openAgentSession: request('agent:session-open'),
  replayAgentSession: request('agent:session-replay'),
  attachAgentSession: request('agent:session-attach'),
  acknowledgeAgentSession: request('agent:session-feed-ack'),
  readAgentSessionWatermark: request('agent:session-feed-watermark'),
  detachAgentSession: request('agent:session-detach'),
  listAgentSessions: request('agent:sessions-list'),
  forkAgentSession: request('agent:session-fork'),
  archiveAgentSession: request('agent:session-archive'),
  deleteAgentSession: request('agent:session-delete'),
  closeAgentSession: request('agent:session-close'),
  compactAgentSession: request('agent:session-compact'),
  onAgentSessionFrame: subscription('agent:session-frame'),
  connectAgentSession: request<SessionConnectionRequest & { readonly sessionId: string }, SessionConnection>(
    'agent:session-connect',
  ),

  startAgentTurn: command('start'),
  steerAgentTurn: command('steer'),
  interruptAgentTurn: command('interrupt'),
  resolveAgentApproval: command('approval'),
  resolveAgentQuestion: command('question'),

  revokeAgentAttachments: request('agent:reference-revoke'),
  resolveAgentWorkspaceReferences: request('agent:reference-resolve-workspace'),
  pickAgentWorkspaceReferences: request('agent:reference-pick-workspace'),
};

/** What agents that run in terminals report of themselves. */
export const agentActivityBridge = {
  subscribeAgentActivity: inquiry<AgentActivitySnapshot>('agent-activity:subscribe'),
  unsubscribeAgentActivity: message<void>('agent-activity:unsubscribe'),
  onAgentActivityEvent: subscription<AgentActivityEvent>('agent-activity:event'),
  getAgentActivityEnrollment: inquiry<AgentActivityEnrollmentSnapshot>('agent-activity:enrollment-snapshot'),
  setAgentActivityEnrollment: request<{ providerId: string; enabled: boolean }>(
    'agent-activity:enrollment-set',
  ),
};

/** The coding agents that people have installed on this computer. */
export const localAgentBridge = {
  discoverLocalAgentInstallations: request<{ readonly refresh?: boolean }, LocalAgentInstallationSnapshot>(
    'local-agent-installation:discover',
  ),
  onLocalAgentInstallationsChanged: subscription<LocalAgentInstallationSnapshot>(
    'local-agent-installation:changed',
  ),
};

/** How such agents get onto this computer. */
export const localAgentSetupBridge = {
  localAgentSetup: {
    inspect: request('local-agent-setup:inspect'),
    act: request('local-agent-setup:act'),
    release: request('local-agent-setup:release'),
  },
  localAgentActivation: {
    read: inquiry('local-agent-activation:read'),
    plan: request('local-agent-activation:plan'),
    start: request('local-agent-activation:start'),
    act: request('local-agent-activation:act'),
    openGuide: request('local-agent-activation:guide'),
    subscribe: subscription('local-agent-activation:changed'),
  },
};

/** The model services that the user has an account with. */
export const modelConnectionBridge = {
  modelConnections: {
    read: inquiry('model-connections:read'),
    managed: request('model-connections:managed'),
    discover: inquiry('model-connections:discover'),
    save: request('model-connections:save'),
    remove: request('model-connections:remove'),
    refresh: request('model-connections:refresh'),
    verify: request('model-connections:verify'),
    subscribe: subscription('model-connections:changed'),
  },
};
