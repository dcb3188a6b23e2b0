/*
 * Turns one agent event into a transcript step that adds or updates an activity. Most kinds go
 * through upsertActivity, which finds the activity by its id and merges the news into it, so a
 * tool's start, progress and end share one entry. Command output and notices build their activity
 * themselves, because they keep and replace different fields. An edit without content goes the
 * other way and takes its entry out of the display. Nothing is changed in place: each step works
 * from a new activity or display.
 */
import type { AgentEvent, AgentEventEnvelope } from '#shared/agents/contract/agent-event.ts';
import { applyAgentEventContentUpdate } from '#shared/agents/contract/event-content-update.ts';
import type {
  AgentActivity,
  AgentActivityKind,
  AgentActivityLabelCode,
  AgentActivityStatus,
  AgentProjection,
} from '#shared/agents/contract/display.ts';
import { fieldsOf, isFields, type Fields } from '#shared/fields.ts';
import { pickSafeActivityDetail } from './activity-detail.ts';
import {
  activityId,
  normalizeAgentActivityStatus,
  readProviderMessage,
  readString,
} from './content-readers.ts';
import { filterEntries, findEntry, mapEntries } from './entries.ts';
import { isNonDiagnosticProviderStatusMessage, providerActivityIdentity } from './notice-policy.ts';
import { activityStep, type TranscriptStep } from './timeline.ts';

/* What an agent does: its tools, commands, edits, plans and thoughts, and what goes wrong. */

/** In UTF-16 units. Of an output the end is kept, of everything else the beginning. */
const MAX_OUTPUT = 64 * 1024;
const MAX_TEXT = 64 * 1024;

interface ActivityNews {
  readonly kind: AgentActivityKind;
  readonly label: string;
  /** Says what to write when there is no label. */
  readonly labelCode: AgentActivityLabelCode;
  readonly status: AgentActivityStatus;
}

/**
 * The first event fixes the kind and the starting sequence; later ones set the status, add detail
 * and move updatedSequence. Output already collected stays.
 */
function upsertActivity(display: AgentProjection, event: AgentEvent, news: ActivityNews): TranscriptStep {
  const { sequence, payload } = event;
  const id = activityId(event);
  const old = findEntry(display.activities, id);
  const given = withStreamedText(old, event, pickSafeActivityDetail(payload as Fields));
  const base = old ?? createActivity(id, event, news.kind);
  const { labelCode: oldCode, ...rest } = base;
  // An empty label does not erase an earlier one: 'Read a.md' at the start survives a completion
  // without a label. The code is written only while there is no label at all, so an activity has
  // one or the other.
  const labelCode = news.label === '' ? news.labelCode : oldCode;
  return activityStep(display, {
    ...rest,
    label: news.label || base.label,
    ...(labelCode && !(news.label || base.label) && { labelCode }),
    status: news.status,
    detail: { ...base.detail, ...given },
    updatedSequence: sequence,
  });
}

function createActivity(id: string, event: AgentEvent, kind: AgentActivityKind): AgentActivity {
  return {
    id,
    turnId: event.turnId ?? null,
    itemId: event.itemId ?? null,
    kind,
    label: '',
    status: 'running',
    detail: {},
    output: '',
    sequence: event.sequence,
  };
}

/** Thoughts and plans arrive in pieces. */
function withStreamedText(old: AgentActivity | undefined, event: AgentEvent, detail: Fields): Fields {
  if (event.type !== 'reasoning.summary.delta' && event.type !== 'plan.updated') return detail;
  // Plans gather under 'text' and thoughts under 'delta'. The gathered text is written over the
  // single piece the detail may hold, or the latest piece would replace all before it.
  const field = event.type === 'plan.updated' ? 'text' : 'delta';
  const update = applyAgentEventContentUpdate(old?.detail[field], event, MAX_TEXT);
  if (!update) return detail;
  // Once text has been cut, appending cannot make it whole again, so the mark stays. An update
  // that replaces the text is judged afresh.
  const isCut = update.truncated || (update.mode === 'append' && old?.detail['truncated'] === true);
  return { ...detail, [field]: update.text, truncated: isCut };
}

export function showReasoning(
  display: AgentProjection,
  event: AgentEventEnvelope<'reasoning.summary.delta'>,
): TranscriptStep {
  return upsertActivity(display, event, {
    kind: 'reasoning',
    label: '',
    labelCode: 'reasoning-summary',
    status: event.payload.completed ? 'completed' : 'running',
  });
}

export function showPlan(
  display: AgentProjection,
  event: AgentEventEnvelope<'plan.updated'>,
): TranscriptStep {
  return upsertActivity(
    display,
    { ...event, itemId: event.itemId ?? 'current-plan' },
    {
      kind: 'plan',
      label: '',
      labelCode: 'plan-updated',
      status: event.payload.completed ? 'completed' : 'running',
    },
  );
}

const TOOL_KINDS = {
  command: { kind: 'command', labelCode: 'command' },
  'file-change': { kind: 'file-change', labelCode: 'file-changes' },
} as const;

export function showTool(
  display: AgentProjection,
  event: AgentEventEnvelope<'tool.started' | 'tool.progress' | 'tool.completed'>,
): TranscriptStep {
  const { kind, label, status } = event.payload;
  // Kinds other than these two become a plain 'tool', whatever the agent calls them.
  const known = kind === 'command' || kind === 'file-change' ? TOOL_KINDS[kind] : null;
  return upsertActivity(display, event, {
    ...(known ?? { kind: 'tool', labelCode: 'tool-activity' }),
    label: readString(label),
    status: normalizeAgentActivityStatus(status, event.type === 'tool.completed' ? 'completed' : 'running'),
  });
}

export function showProviderActivity(
  display: AgentProjection,
  event: AgentEventEnvelope<'provider.activity'>,
): TranscriptStep {
  return upsertActivity(display, event, {
    kind: 'tool',
    label: readString(event.payload.label),
    labelCode: 'agent-activity',
    status: normalizeAgentActivityStatus(event.payload.status, 'running'),
  });
}

export function showCommandOutput(
  display: AgentProjection,
  event: AgentEventEnvelope<'command.output.delta'>,
): TranscriptStep {
  const id = activityId(event);
  // Output may come before any news of its command; the activity is then created here as running.
  // If it exists, its kind, label and status are left alone.
  const activity = findEntry(display.activities, id) ?? {
    ...createActivity(id, event, 'command'),
    labelCode: 'command-output',
  };
  const before = event.payload.updateMode === 'replace' ? '' : activity.output;
  return activityStep(display, {
    ...activity,
    output: (before + readString(event.payload.delta)).slice(-MAX_OUTPUT),
    updatedSequence: event.sequence,
  });
}

export function showFileChange(
  display: AgentProjection,
  event: AgentEventEnvelope<'file.change.updated'>,
): TranscriptStep {
  // Checked on this event alone, not on what an earlier one brought, so a later empty report
  // removes an edit already shown.
  if (!hasRenderableFileChange(event.payload as Fields)) {
    return { display: clearFileChange(display, activityId(event)) };
  }
  return upsertActivity(display, event, {
    kind: 'file-change',
    label: '',
    labelCode: 'file-changes',
    status: normalizeAgentActivityStatus(event.payload.status, 'running'),
  });
}

/**
 * Looks for a path, diff or patch in the payload and its input, and for a path in each listed
 * change. Blanks do not count: an input with file 'a.md' is enough, a single change with path '  '
 * is not.
 */
function hasRenderableFileChange(payload: Fields): boolean {
  const input = fieldsOf(payload['input']);
  const { changes } = payload;
  const texts = [payload, input].flatMap(({ path, file, filepath, diff, patch }) => [
    path,
    file,
    filepath,
    diff,
    patch,
  ]);
  const paths = (Array.isArray(changes) ? changes : [])
    .filter(isFields)
    .map(({ path, file, filepath }) => path ?? file ?? filepath);
  return [...texts, ...paths].some((text) => readString(text).trim() !== '');
}

/** An edit that came to nothing leaves no row. */
function clearFileChange(display: AgentProjection, id: string): AgentProjection {
  // The id may belong to a tool or command, which must stay. An unknown id ends here too and gives
  // back the same display.
  if (findEntry(display.activities, id)?.kind !== 'file-change') return display;
  return {
    ...display,
    activities: filterEntries(display.activities, (activity) => activity.id !== id),
    parts: filterEntries(display.parts, (part) => part.id !== id),
    rows: filterEntries(display.rows, (row) => row.partId !== id),
    turns: mapEntries(display.turns, (turn) =>
      turn.partIds.includes(id) ? { ...turn, partIds: turn.partIds.filter((partId) => partId !== id) } : turn,
    ),
  };
}

export function showNotice(
  display: AgentProjection,
  event: AgentEventEnvelope<'provider.warning' | 'provider.error'>,
): TranscriptStep {
  const kind = event.type === 'provider.error' ? 'error' : 'warning';
  const label = readProviderMessage(event.payload.message);
  // Mere status messages leave no trace. A notice without text is not dropped; its kind stands in
  // for the label in the identity below.
  if (label !== '' && isNonDiagnosticProviderStatusMessage(label)) return { display };
  const { id, turnId } = providerActivityIdentity(display, event, label || kind);
  const old = findEntry(display.activities, id);
  // A warning may grow into an error under the same id, but an error is not weakened to a warning.
  if (old?.kind === 'error' && kind === 'warning') return { display };
  // Built anew and not merged, so detail from an earlier notice does not linger. A repeated notice
  // keeps its first sequence, and the old itemId when the new event has none.
  return activityStep(display, {
    id,
    turnId,
    itemId: event.itemId ?? old?.itemId ?? null,
    kind,
    label,
    ...(label === '' && { labelCode: kind === 'error' ? 'provider-error' : 'provider-warning' }),
    status: kind === 'error' ? 'failed' : 'warning',
    detail: pickSafeActivityDetail(event.payload as Fields),
    output: '',
    sequence: old?.sequence ?? event.sequence,
    updatedSequence: event.sequence,
  });
}
