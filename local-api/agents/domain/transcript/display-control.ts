/*
 * Lays the state of the session control over a display built from events. Prompts first get their
 * delivery status, then whatever can no longer finish is settled, and from that result the summary
 * lines are rebuilt and the rows sorted. Phase, running turn, connection status and the open
 * requests are taken from the control. Nothing is changed in place: entries and lists that stay
 * equal keep their identity, so later steps can compare by reference.
 */
import type {
  AgentDisplayPresentation,
  AgentPart,
  AgentProjection,
  AgentTranscriptMessage,
  AgentTurn,
  TimelineRow,
} from '#shared/agents/contract/display.ts';
import type { AgentSessionControl } from '#shared/agents/contract/session-control.ts';
import { activeAgentRecovery } from '../control/recoveries.ts';
import { filterEntries, keepList, mapEntries } from './entries.ts';
import { rowOf } from './timeline.ts';
import { isLiveAgentActivityStatus } from './turn-lifecycle.ts';

/*
 * Joins what the events say with what the conversation is known to be doing. Where the two differ, the second holds: an
 * agent that has gone cannot say that its turn is over.
 */

export function projectAgentDisplayControl(
  display: AgentProjection,
  control: AgentSessionControl,
): AgentProjection {
  const { execution, interaction, commands } = control;
  const delivered = showUncertainTurn(showDeliveries(display, control), control);
  // The control decides which requests are open; one that it no longer lists leaves the display,
  // whatever the events said.
  const isOpen = (blockers: readonly { readonly requestId: string }[], requestId: string) =>
    blockers.some((blocker) => blocker.requestId === requestId);
  const withReply = <
    Request extends AgentProjection['approvals'][number] | AgentProjection['questions'][number],
  >(
    request: Request,
  ): Request => {
    // The latest command that names the request decides, and null means that there is none. An
    // unchanged request is returned as the same object, which lets mapEntries keep the old list.
    const replyStatus = commands.findLast(({ requestId }) => requestId === request.requestId)?.status ?? null;
    return request.replyStatus === replyStatus ? request : { ...request, replyStatus };
  };
  return {
    ...summarizeTurns(delivered),
    presentation: presentationOf(control),
    runningTurnId: execution.activeTurnId,
    terminalState: execution.activeTurnId ? null : execution.nativeOutcome,
    connectionStatus: connectionStatusOf(display, control),
    approvals: mapEntries(
      filterEntries(display.approvals, ({ requestId }) => isOpen(interaction.approvals, requestId)),
      withReply,
    ),
    questions: mapEntries(
      filterEntries(display.questions, ({ requestId }) => isOpen(interaction.questions, requestId)),
      withReply,
    ),
  };
}

/** Says with each prompt how far it has come. */
function showDeliveries(display: AgentProjection, { commands }: AgentSessionControl): AgentProjection {
  // Only start commands carry a prompt. Their commandId is what the entries hold as submissionId.
  const statuses = new Map(
    commands.filter(({ kind }) => kind === 'start').map(({ commandId, status }) => [commandId, status]),
  );
  const show = <Entry extends AgentTranscriptMessage | AgentPart>(entry: Entry): Entry => {
    if (!('submissionId' in entry) || entry.submissionId === undefined) return entry;
    const deliveryStatus = statuses.get(entry.submissionId);
    // An entry whose command is no longer listed keeps the delivery status it last had.
    return deliveryStatus === undefined || entry.deliveryStatus === deliveryStatus
      ? entry
      : { ...entry, deliveryStatus };
  };
  return {
    ...display,
    messages: mapEntries(display.messages, show),
    parts: mapEntries(display.parts, show),
  };
}

/** Nobody will ever say how these ended. Of an agent that has gone, that holds for everything. */
function showUncertainTurn(
  display: AgentProjection,
  { execution, connection }: AgentSessionControl,
): AgentProjection {
  const turnId = execution.status === 'outcome-unknown' ? execution.uncertainTurnId : null;
  const isGone = connection.status === 'exited';
  if (turnId === null && !isGone) return display;
  const settle = <Entry extends AgentTranscriptMessage | AgentPart>(entry: Entry): Entry => {
    // While the agent is still there, only entries of the uncertain turn are settled. After an
    // exit all are, including those that belong to no turn.
    if (entry.turnId !== turnId && !isGone) return entry;
    // Entries that stream end here whether or not they still do; their text stays as far as it
    // came.
    if ('streaming' in entry) return entry.streaming ? { ...entry, streaming: false } : entry;
    if ('state' in entry && entry.state === 'pending') return { ...entry, state: 'unavailable' };
    // Only a status that is still live becomes unknown. An activity that has already ended keeps
    // its outcome.
    return 'output' in entry && isLiveAgentActivityStatus(entry.status)
      ? { ...entry, status: 'unknown' }
      : entry;
  };
  return {
    ...display,
    messages: mapEntries(display.messages, settle),
    activities: mapEntries(display.activities, settle),
    parts: mapEntries(display.parts, settle),
    turns: mapEntries(display.turns, (turn) =>
      (turn.id === turnId || isGone) && turn.status === 'running'
        ? { ...turn, status: 'outcome-unknown' }
        : turn,
    ),
  };
}

/** A line below each turn that has ended: how long it took. Then all rows stand in their order. */
function summarizeTurns(display: AgentProjection): AgentProjection {
  const lastRows = new Map<string | null, number>();
  for (const { turnId, kind, sequence } of display.rows) {
    // Old summary rows are left out, or a summary would hold its place by its own former number
    // after the rows above it have gone.
    if (kind !== 'turn-summary') lastRows.set(turnId, Math.max(sequence, lastRows.get(turnId) ?? 0));
  }
  const isSummary = ({ kind }: { readonly kind: AgentPart['kind'] }) => kind === 'turn-summary';
  // The former summaries are kept at hand by id, so that one that says the same can be used again
  // as the same object.
  const oldParts = new Map(display.parts.filter(isSummary).map((part) => [part.id, part]));
  const oldRows = new Map(display.rows.filter(isSummary).map((row) => [row.partId, row]));
  const summaries = display.turns
    .flatMap((turn) => summaryOf(turn, lastRows.get(turn.id) ?? 0))
    .map((part) => keepEqual(oldParts.get(part.id), part));

  // All summaries are replaced, so one whose turn is no longer in the display disappears with it.
  const parts = [...display.parts.filter((part) => !isSummary(part)), ...summaries];
  const shown = new Set(parts.map(({ id }) => id));
  // Rows without a part are dropped. Summaries are appended before sorting, and the sort is
  // stable, so at equal numbers a summary stays below the rows of its own turn.
  const rows = [
    ...display.rows.filter((row) => !isSummary(row) && shown.has(row.partId)),
    ...summaries.map((part) => keepEqual(oldRows.get(part.id), rowOf(part))),
  ].toSorted((one, other) => one.sequence - other.sequence || compareSummary(one, other));
  return { ...display, parts: keepList(display.parts, parts), rows: keepList(display.rows, rows) };
}

/** A prompt that was sent right after a turn has the number of its last event: what is said of that turn stands before it. */
function compareSummary(one: TimelineRow, other: TimelineRow): number {
  // Zero leaves the order to the stable sort. Between two turns the summary goes first: if a
  // turn's summary and the next prompt both have number 20, the summary stands above the prompt.
  if (one.turnId === other.turnId) return 0;
  return Number(other.kind === 'turn-summary') - Number(one.kind === 'turn-summary');
}

function summaryOf(turn: AgentTurn, lastRow: number): AgentPart[] {
  const { id, status, durationMs, completedAtSequence, completionQuality } = turn;
  if (status === 'running' || status === 'outcome-unknown') return [];
  // Without a duration or a closing event there is nothing to tell, so the turn gets no line. With
  // a closing event at 40 and a last row at 43, the line gets number 43 and stands below that row.
  if (durationMs === null || completedAtSequence === null) return [];
  return [
    {
      id: `turn-summary:${id}`,
      kind: 'turn-summary',
      turnId: id,
      itemId: null,
      durationMs,
      status,
      ...(completionQuality && { completionQuality }),
      sequence: Math.max(completedAtSequence, lastRow),
      updatedSequence: completedAtSequence,
    },
  ];
}

/** The old entry when the new one says the same. */
function keepEqual<Entry extends object>(old: Entry | undefined, entry: Entry): Entry {
  // The comparison depends on the order of keys. A different order does no harm beyond giving a
  // new object.
  return old && JSON.stringify(old) === JSON.stringify(entry) ? old : entry;
}

function presentationOf(control: AgentSessionControl): AgentDisplayPresentation {
  const { connection, execution, interaction, commands } = control;
  const turnId = execution.activeTurnId;
  const isWaiting = interaction.approvals.length + interaction.questions.length > 0;
  const isStarting = execution.status === 'starting';
  // An interrupt counts once it is dispatching or accepted, and only for the turn that is active
  // now.
  const isStopping = commands.some(
    ({ kind, targetTurnId, status }) =>
      kind === 'interrupt' && targetTurnId === turnId && (status === 'dispatching' || status === 'accepted'),
  );
  // The null check matters: without an active turn, an interrupt with a null target would
  // otherwise match.
  const state = { pendingPrompt: null, submitting: isStarting, stopping: turnId !== null && isStopping };
  // An exit is tested first because it outranks a turn that the control still lists as active.
  if (connection.status === 'exited') {
    return { ...state, phase: 'runtime-exited', terminalState: 'provider-exited' };
  }
  if (turnId !== null)
    return { ...state, phase: isWaiting ? 'waiting' : 'running', terminalState: 'running' };
  // An unknown outcome hides the native one; idle is left for a session that has neither.
  const isUnknown = execution.status === 'outcome-unknown';
  return {
    ...state,
    phase: isStarting ? 'creating' : 'ready',
    terminalState: isUnknown ? 'outcome-unknown' : (execution.nativeOutcome ?? 'idle'),
  };
}

function connectionStatusOf(
  { lastSequence }: AgentProjection,
  control: AgentSessionControl,
): AgentProjection['connectionStatus'] {
  const recovery = activeAgentRecovery(control);
  if (!recovery) return null;
  const { state, message = '', attempt, maxAttempts, turnId } = recovery;
  // Carries the number of the last event in the display, as a recovery has no place of its own
  // among the events.
  return { state, message, attempt, maxAttempts, turnId, sequence: lastSequence };
}
