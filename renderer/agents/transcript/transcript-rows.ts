import type {
  AgentActivity,
  AgentPart,
  AgentPartOf,
  AgentProjection,
} from '#shared/agents/contract/display.ts';
import { describeActivity, isActivityRunning, isContextCompaction } from './activity-view.ts';

/** What stands below each other in a conversation. */
export type TranscriptRow =
  | { readonly id: string; readonly kind: 'part'; readonly part: AgentPart; readonly height: number }
  /** Neighbours of one turn. */
  | {
      readonly id: string;
      readonly kind: 'tools';
      readonly activities: readonly AgentActivity[];
      readonly height: number;
    };

const MAX_TOOLS = 64;
const RAIL_HEIGHT = 28;

const PROMPT_HEIGHT = 64;

/**
 * Prompts that wait stand at the end: what comes now comes before them. `sent` has left this page, and is shown until the
 * conversation holds it.
 */
export function buildTranscriptRows(
  { rows, parts }: AgentProjection,
  sent: AgentPartOf<'user'> | null = null,
): readonly TranscriptRow[] {
  const byId = new Map(parts.map((part) => [part.id, part]));
  const built: TranscriptRow[] = [];
  const waiting: TranscriptRow[] = [];
  for (const { id, partId, estimatedHeight } of rows) {
    const part = byId.get(partId);
    if (!part || !isShown(part)) continue;
    const last = built.at(-1);
    if (!isTool(part)) {
      const isWaiting = part.kind === 'user' && part.deliveryStatus === 'queued';
      const row = { id: rowIdOf(id, part), kind: 'part', part, height: estimatedHeight } as const;
      (isWaiting ? waiting : built).push(row);
    } else if (
      last?.kind === 'tools' &&
      last.activities.length < MAX_TOOLS &&
      last.activities[0]!.turnId === part.turnId
    ) {
      built[built.length - 1] = { ...last, activities: [...last.activities, part] };
    } else built.push({ id: `tools:${id}`, kind: 'tools', activities: [part], height: RAIL_HEIGHT });
  }
  const isHeld = parts.some((part) => part.kind === 'user' && part.submissionId === sent?.submissionId);
  if (sent && !isHeld) {
    built.push({ id: rowIdOf(sent.id, sent), kind: 'part', part: sent, height: PROMPT_HEIGHT });
  }
  return [...built, ...waiting];
}

/** A prompt keeps its row when the agent repeats it. */
function rowIdOf(id: string, part: AgentPart): string {
  return part.kind === 'user' && part.submissionId !== undefined ? `submission:${part.submissionId}` : id;
}

function isTool(part: AgentPart): part is AgentActivity {
  if (part.kind === 'tool') return !isContextCompaction(part);
  return ['command', 'file-change', 'reasoning', 'plan'].includes(part.kind);
}

function isShown(part: AgentPart): boolean {
  switch (part.kind) {
    case 'usage':
    case 'permission':
    case 'question':
      return false;
    case 'reasoning':
      return !isActivityRunning(part) && describeActivity(part).result !== '';
    case 'assistant':
      return part.text !== '' || part.streaming;
    case 'tool':
      return !isContextCompaction(part) || isActivityRunning(part) || part.status === 'completed';
    default:
      return true;
  }
}
