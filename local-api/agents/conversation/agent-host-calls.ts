import type { AgentCommandRequest } from '#shared/agents/contract/requests.ts';
import type { AgentSessionSnapshot } from '#shared/agents/contract/session-snapshot.ts';
import type { AgentHistoryPage } from '../runtimes/agent-history.ts';
import type { AgentPreparedReference } from '../runtimes/agent-adapter.ts';
import type { ConversationRecord, ConversationStart } from './conversation.ts';

/* What the main process and the process of a conversation ask of each other. */

export interface AgentHostCalls {
  start: [
    Pick<ConversationStart, 'sessionId' | 'program' | 'workspaceRoot' | 'choices' | 'stored'> & {
      readonly runtimeId: string;
    },
  ];
  /** One page of the conversations that the agent itself keeps for this project. Nothing else is done in such a process. */
  discover: [
    Pick<ConversationStart, 'program' | 'workspaceRoot'> & {
      readonly runtimeId: string;
      readonly cursor: string | null;
    },
  ];
  /** Has the agent delete its own copy of a conversation, likewise. */
  deleteStored: [
    Pick<ConversationStart, 'program' | 'workspaceRoot'> &
      Pick<ConversationRecord, 'runtimeId' | 'providerSessionId' | 'sourceScopeId'>,
  ];
  snapshot: [];
  /** With the references that the main process has authorised. */
  command: [AgentCommandRequest & { readonly preparedReferences?: readonly AgentPreparedReference[] }];
  compact: [];
  /** The agent copies the conversation, whole or up to a turn, and this one goes on. */
  fork: [beforeTurnId: string | null];
}

export interface FoundConversations extends AgentHistoryPage {
  /** Where the agent keeps them. */
  readonly sourceScopeId: string;
}

export interface AgentHostAnswers {
  start: AgentSessionSnapshot;
  discover: FoundConversations;
  deleteStored: void;
  snapshot: AgentSessionSnapshot;
  command: void;
  compact: void;
  fork: { readonly providerSessionId: string };
}

export interface AgentHostReports {
  keepRecord: [ConversationRecord];
  /** The turn has ended, and with it the need for the attachments at these paths. */
  finishReferences: [readonly string[]];
  /** The agent has refused the prompt with the attachments at these paths. */
  releaseReferences: [readonly string[]];
}

/** For the agent that works with the user's models. */
export interface AgentModelCalls {
  readModels: [];
  acquireModel: [route: string];
  validateModel: [leaseId: string, route: string];
  releaseModel: [leaseId: string];
}
