import { inquiry, request, subscription } from '../bridge-member.ts';
import type { AgentActivityProviderStatus } from './agent-activity-enrollment.ts';
import type { AgentActivityEvent } from './agent-activity.ts';

/** What agents that run in terminals report of themselves. */
export const agentActivityBridge = {
  /** Answers what has started and not ended. */
  subscribeAgentActivity: inquiry<readonly AgentActivityEvent[]>('agent-activity:subscribe'),
  onAgentActivityEvent: subscription<AgentActivityEvent>('agent-activity:event'),
  getAgentActivityEnrollment: inquiry<readonly AgentActivityProviderStatus[]>(
    'agent-activity:enrollment-snapshot',
  ),
  setAgentActivityEnrollment: request<{ providerId: string; enabled: boolean }>(
    'agent-activity:enrollment-set',
  ),
};
