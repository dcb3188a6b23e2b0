/*
 * Binds the calls and notifications of agents, terminals, background items and model services to
 * named channels, grouped into one plain object for each family. Each entry pairs the name that
 * callers use with a channel string, and the maker around it, `request`, `inquiry`, `message` or
 * `subscription`, sets the style of exchange. The objects are built once, when the module loads,
 * and the code here keeps no other state. Most channels have a single entry, but the five turn
 * calls share one and are told apart by a field that `command` adds. Some families hold a nested
 * group, so an entry there is reached through one more name, as in
 * `localAgents.localAgentSetup.inspect`.
 */
import type { AgentActivityEvent, AgentActivitySnapshot } from './agent-activity.ts';
import type { AgentActivityEnrollmentSnapshot } from './agent-activity-enrollment.ts';
import { inquiry, message, request, subscription } from '../bridge-member.ts';

/**
 * Builds the turn calls, which all go out on one channel, so `kind` is what tells them apart
 * there. The function passed to `request` makes a new object and leaves the caller's own
 * unchanged. `kind` comes after the spread and therefore wins: `{ kind: 'steer', sessionId: 's1'
 * }` given to the "start" call becomes `{ kind: 'start', sessionId: 's1' }`. With the order
 * reversed, a caller could turn one command into another. The parameter type is only `object`, so
 * the compiler does not notice a missing or misspelt field.
 */
const command = (kind: 'start' | 'steer' | 'interrupt' | 'approval' | 'question') =>
  request<object>('agent:command-dispatch', (given) => ({ ...given, kind }));

/** Conversations with coding agents. */
export const agents = {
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

  startAgentTurn: command('start'),
  steerAgentTurn: command('steer'),
  interruptAgentTurn: command('interrupt'),
  resolveAgentApproval: command('approval'),
  resolveAgentQuestion: command('question'),

  revokeAgentAttachments: request('agent:reference-revoke'),
  resolveAgentWorkspaceReferences: request('agent:reference-resolve-workspace'),
  pickAgentWorkspaceReferences: request('agent:reference-pick-workspace'),
};

/** What runs in the background of the window: agents, terminals, previews. */
export const itemExecutions = {
  listItemExecutions: request('item-execution:list'),
  terminateItemExecution: request('item-execution:terminate'),
  retryItemExecutionCleanup: request('item-execution:retry-cleanup'),
  openItemExecutionManager: inquiry('item-execution:manage'),
};

/**
 * Opening and closing a terminal are requests, while input, resizing and appearance go as
 * messages, and output and exit come back through subscriptions. The channel string is what both
 * ends must agree on: a property can be renamed together with its callers, but a changed string
 * also needs the same change at the other end.
 */
export const terminals = {
  createTerminal: request('terminal:create'),
  writeTerminal: message('terminal:input'),
  resizeTerminal: message('terminal:resize'),
  updateTerminalAppearance: message('terminal:appearance'),
  closeTerminal: request('terminal:close'),
  onTerminalData: subscription('terminal:data'),
  onTerminalExit: subscription('terminal:exit'),
};

/** What agents that run in terminals report of themselves. */
export const agentActivity = {
  subscribeAgentActivity: inquiry<AgentActivitySnapshot>('agent-activity:subscribe'),
  unsubscribeAgentActivity: message<void>('agent-activity:unsubscribe'),
  onAgentActivityEvent: subscription<AgentActivityEvent>('agent-activity:event'),
  getAgentActivityEnrollment: inquiry<AgentActivityEnrollmentSnapshot>('agent-activity:enrollment-snapshot'),
  setAgentActivityEnrollment: request<{ providerId: string; enabled: boolean }>(
    'agent-activity:enrollment-set',
  ),
};

/** Agents that are installed on this machine, and how they get there. */
export const localAgents = {
  discoverLocalAgentInstallations: request('local-agent-installation:discover'),
  onLocalAgentInstallationProgress: subscription('local-agent-installation:progress'),
  onLocalAgentInstallationsChanged: subscription('local-agent-installation:changed'),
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
export const modelConnections = {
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
