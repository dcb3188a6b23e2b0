import type { AgentEvent } from './agent-event.ts';
import type { AgentTurnTerminalState } from './constants.ts';
import type { AgentProjection } from './display.ts';
import { assertAgentDisplayPatch, type AgentDisplayPatch } from './display-patch.ts';
import type {
  AgentAccountState,
  AgentCapabilities,
  AgentCommand,
  AgentInferenceProvider,
  AgentMode,
  AgentModel,
  AgentRuntimeDescriptor,
} from './runtime.ts';
import { assertAgentSessionControlView, type AgentSessionControlView } from './session-control.ts';
import {
  assertRecord,
  assertRuntimeId,
  checkFields,
  contractError,
  nonNegativeInteger,
  requiredOpaqueId,
  requiredString,
  unlessNothing,
  type AgentRuntimeId,
} from './validation.ts';

/*
 * How a page follows a conversation: it takes one snapshot and then applies frames, one revision after the other. When
 * it has missed one, it takes a new snapshot.
 */

export interface AgentSessionMetadata {
  /** One life of the conversation; it is never stored. */
  readonly instanceId?: string;
  readonly historyCoverage?: 'complete' | 'partial' | 'unknown';
  /** Which of the agent's stores the conversation came from. */
  readonly sourceScopeId?: string;
  readonly id: string;
  readonly runtimeId?: AgentRuntimeId;
  readonly runtime?: AgentRuntimeDescriptor | null;
  /** The runtime under its older name. */
  readonly provider: AgentRuntimeId;
  readonly providerSessionId: string | null;
  readonly workspaceRoot: string;
  readonly title: string;
  readonly createdAt: string;
  readonly updatedAt: string;
  readonly terminalState: AgentTurnTerminalState | 'idle' | 'running' | 'provider-exited' | 'outcome-unknown';
  readonly selectedModel: string | null;
  readonly selectedEffort?: string | null;
  readonly selectedMode?: string | null;
  readonly activeTurnId: string | null;
  readonly lastSequence: number;
}

export interface AgentSessionCursor {
  readonly streamId: string;
  readonly revision: number;
}

/** The newest events, and those older ones without which they can't be read. */
export interface AgentTimelineWindow {
  readonly events: readonly AgentEvent[];
  readonly checkpointEvents?: readonly AgentEvent[];
  readonly partial: boolean;
  readonly firstAvailableSequence: number;
  readonly lastSequence: number;
}

export interface AgentSessionSnapshot {
  readonly display: AgentProjection;
  readonly session: AgentSessionMetadata;
  readonly runtime?: AgentRuntimeDescriptor;
  readonly account: AgentAccountState | null;
  readonly providers?: readonly AgentInferenceProvider[];
  readonly models: readonly AgentModel[];
  readonly modes?: readonly AgentMode[];
  readonly commands?: readonly AgentCommand[];
  readonly capabilities: AgentCapabilities | null;
  readonly events: readonly AgentEvent[];
  readonly partial: boolean;
  readonly firstAvailableSequence: number;
  readonly lastSequence: number;
  readonly cursor: AgentSessionCursor;
  /** Of the same moment as the display and the cursor. */
  readonly control: AgentSessionControlView;
  readonly timeline?: AgentTimelineWindow;
}

interface AgentFrame<Type extends string> extends AgentSessionCursor {
  readonly type: Type;
  readonly subscriptionId: string;
}

export interface AgentDeltaFrame extends AgentFrame<'delta'> {
  /** The revision that the patch starts from. */
  readonly baseRevision: number;
  readonly control: AgentSessionControlView;
  readonly displayPatch: AgentDisplayPatch;
  readonly session: AgentSessionMetadata;
}

export type AgentSessionFrame = AgentDeltaFrame | AgentFrame<'resync-required'>;

export interface AgentSessionFeedReceipt {
  readonly subscriptionId: string;
  readonly snapshot: AgentSessionSnapshot;
}

function assertAgentSessionMetadata(value: unknown): AgentSessionMetadata {
  const label = 'Agent session';
  const session = assertRecord(value, label);
  unlessNothing(requiredOpaqueId)(session['instanceId'], `${label}.instanceId`);
  requiredOpaqueId(session['id'], `${label}.id`);
  assertRuntimeId(session['runtimeId'] ?? session['provider'], `${label}.runtimeId`);
  requiredString(session['workspaceRoot'], `${label}.workspaceRoot`, 4_096);
  requiredString(session['title'], `${label}.title`, 512);
  return value as AgentSessionMetadata;
}

export function assertAgentSessionFrame(value: unknown): AgentSessionFrame {
  const label = 'Agent session frame';
  const frame = assertRecord(value, label);
  if (frame['type'] === 'delta') assertAgentDisplayPatch(frame['displayPatch']);
  checkFields(frame, label, { subscriptionId: requiredOpaqueId, ...cursorRules });
  if (frame['type'] === 'resync-required') return value as AgentSessionFrame;
  if (frame['type'] !== 'delta') throw contractError(`${label}.type`, 'is not supported');

  const revision = frame['revision'] as number;
  if (revision <= nonNegativeInteger(frame['baseRevision'], `${label}.baseRevision`)) {
    throw contractError(`${label}.revision`, 'must advance baseRevision');
  }
  const control = assertAgentSessionControlView(frame['control'], `${label}.control`);
  if (control.streamId !== frame['streamId'] || control.revision !== revision) {
    throw contractError(`${label}.control`, 'must match the frame version');
  }
  assertAgentSessionMetadata(frame['session']);
  return value as AgentSessionFrame;
}

const cursorRules = { streamId: requiredOpaqueId, revision: nonNegativeInteger };
