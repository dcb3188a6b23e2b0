import type { AgentActivity, AgentDisplay, AgentPart, AgentPrompt } from '#shared/agents/contract/display.ts';
import { isContextCompaction } from './activity-view.ts';

/** What stands below each other in a conversation. */
export type TranscriptRow = {
  readonly id: string;
  /** In pixels, until it has been drawn. */
  readonly height: number;
} & (
  | { readonly kind: 'part'; readonly part: AgentPart }
  /** Neighbours of one turn. */
  | { readonly kind: 'tools'; readonly activities: readonly AgentActivity[] }
);

const MAX_TOOLS = 64;
const RAIL_HEIGHT = 28;

/**
 * Prompts that wait stand at the end: what comes now comes before them. `sent` has left this page, and is shown until the
 * conversation holds it.
 */
export function buildTranscriptRows(
  display: AgentDisplay,
  sent: AgentPrompt | null = null,
): readonly TranscriptRow[] {
  const { parts } = display;
  const built: TranscriptRow[] = [];
  const waiting: TranscriptRow[] = [];
  const isHeld = parts.some(({ id }) => id === sent?.id);
  const plan = findFollowedPlan(display);
  for (const part of sent && !isHeld ? [...parts, sent] : parts) {
    const { id } = part;
    const last = built.at(-1);
    if (!isShown(part) || part === plan) continue;
    if (!isTool(part)) {
      const isWaiting = part.kind === 'user' && part.deliveryStatus === 'queued';
      (isWaiting ? waiting : built).push({ id, kind: 'part', part, height: estimateHeight(part) });
    } else if (
      last?.kind === 'tools' &&
      last.activities.length < MAX_TOOLS &&
      last.activities[0]!.turnId === part.turnId
    ) {
      built[built.length - 1] = { ...last, activities: [...last.activities, part] };
    } else built.push({ id: `tools:${id}`, kind: 'tools', activities: [part], height: RAIL_HEIGHT });
  }
  return [...built, ...waiting];
}

/** The plan that the agent is at. It stands open below all that is said and done, and goes to its place afterwards. */
export function findFollowedPlan({ parts, runningTurnId }: AgentDisplay): AgentActivity | undefined {
  return parts.findLast(
    (part): part is AgentActivity =>
      part.kind === 'plan' &&
      part.turnId === runningTurnId &&
      part.status === 'running' &&
      (part.steps ?? []).some(({ status }) => status !== 'completed'),
  );
}

function isTool(part: AgentPart): part is AgentActivity {
  if (part.kind === 'tool') return !isContextCompaction(part);
  return ['command', 'file-change', 'reasoning', 'plan'].includes(part.kind);
}

function isShown(part: AgentPart): boolean {
  switch (part.kind) {
    case 'reasoning':
      return part.status !== 'running' && part.output !== '';
    case 'assistant':
      return part.text !== '' || part.streaming;
    case 'tool':
      return !isContextCompaction(part) || part.status === 'running' || part.status === 'completed';
    default:
      return true;
  }
}

function estimateHeight(part: AgentPart): number {
  if (part.kind === 'user') return 64;
  return part.kind === 'assistant' ? Math.min(640, 50 + 20 * Math.ceil(part.text.length / 64)) : 40;
}
