/*
 * Draws a run of activities as a rail of icon buttons, of which one at a time can open its detail
 * below. The measured width of the rail decides through `countFitting` how many signs stand in the
 * first line; the rest hide behind a button that shows their number. Signs and detail each sit in
 * a `RenderFallback`, so one that fails leaves the others usable.
 */
import {
  Brain,
  CircleAlert,
  FilePen,
  FileText,
  Folder,
  Globe,
  ListChecks,
  Pencil,
  Search,
  SquareTerminal,
  Wrench,
  type LucideIcon,
} from 'lucide-react';
import { useLayoutEffect, useRef, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { AgentActivity } from '#shared/agents/contract/display.ts';
import { ActivityDetail } from './activity-detail.tsx';
import { describeActivity, type ActivityGlyph } from './activity-view.ts';
import { nameActivity, shownStatus } from './name-activity.ts';
import { RenderFallback } from './render-fallback.tsx';

/**
 * The `Record` type demands an icon for every glyph, so a new glyph without one does not compile.
 */
const GLYPHS: Readonly<Record<ActivityGlyph, LucideIcon>> = {
  command: SquareTerminal,
  search: Search,
  read: FileText,
  edit: Pencil,
  write: FilePen,
  list: Folder,
  fetch: Globe,
  plan: ListChecks,
  thought: Brain,
  problem: CircleAlert,
  tool: Wrench,
};

/** In pixels, as in `sizes.css`. */
const SIGN = 28;
const GAP = 4;
const MORE = 36;

/** How many signs stand in one line: all, or as many as leave room for the button that opens the rest. */
function countFitting(count: number, width: number): number {
  // The last sign has no gap after it: 6 signs need 6 × 32 − 4 = 188 pixels and fit into 200.
  if (count * (SIGN + GAP) - GAP <= width) return count;
  // 7 signs would need 220 of 200 pixels, so (200 − 36) / 32 leaves 5 signs and the button. A rail
  // narrower than the button would give a negative count, hence the zero.
  return Math.max(0, Math.floor((width - MORE) / (SIGN + GAP)));
}

/** What an agent has done in one go: a row of signs, and below it the one that somebody looks into. */
export function ToolGroup({ activities }: { readonly activities: readonly AgentActivity[] }): ReactNode {
  const { t, formatNumber } = useLocalization();
  const rail = useRef<HTMLDivElement>(null);
  // Until it is measured, everything fits.
  const [width, setWidth] = useState(Number.POSITIVE_INFINITY);
  const [isWhole, setWhole] = useState(false);
  const [openId, setOpenId] = useState<string | null>(null);
  // A layout effect measures before the browser paints, so the full row does not flash up first.
  // The observer then follows later changes of width.
  useLayoutEffect(() => {
    const measure = () => setWidth(rail.current!.clientWidth);
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(rail.current!);
    return () => observer.disconnect();
  }, []);

  const first = activities.slice(0, countFitting(activities.length, width));
  const rest = activities.slice(first.length);
  const shown = isWhole ? activities : first;
  // Looked up among the shown ones only: a detail goes away when its sign is folded in, and
  // returns with it, as `openId` is kept.
  const open = shown.find(({ id }) => id === openId);
  const undrawable = t('agent.problem.undrawable');
  const drawSign = (activity: AgentActivity): ReactNode => (
    <RenderFallback
      key={activity.id}
      fallback={
        <button type="button" disabled title={undrawable} aria-label={undrawable} data-status="failed">
          <CircleAlert size={15} strokeWidth={1.75} aria-hidden />
        </button>
      }
    >
      <Sign
        activity={activity}
        isOpen={activity.id === openId}
        onToggle={() => setOpenId(activity.id === openId ? null : activity.id)}
      />
    </RenderFallback>
  );
  // The button stands between `first` and `rest`, so it keeps its place when the others unfold
  // after it.
  return (
    <div className="agent-tool-group">
      <div ref={rail} className="agent-tool-rail">
        {first.map(drawSign)}
        {rest.length > 0 && (
          <button
            type="button"
            className="agent-tool-more"
            title={t('agent.activity.moreTools', { count: rest.length })}
            aria-label={t('agent.activity.moreTools', { count: rest.length })}
            aria-expanded={isWhole}
            data-status={statusOfAll(rest)}
            onClick={() => setWhole(!isWhole)}
          >
            +{formatNumber(rest.length)}
          </button>
        )}
        {isWhole && rest.map(drawSign)}
      </div>
      {open && (
        <RenderFallback key={open.id} fallback={<p className="agent-transcript-notice">{undrawable}</p>}>
          <ActivityDetail activity={open} />
        </RenderFallback>
      )}
    </div>
  );
}

interface SignProps {
  readonly activity: AgentActivity;
  readonly isOpen: boolean;
  readonly onToggle: () => void;
}

function Sign({ activity, isOpen, onToggle }: SignProps): ReactNode {
  const label = nameActivity(activity, useLocalization());
  const Glyph = GLYPHS[describeActivity(activity).glyph];
  return (
    <button
      type="button"
      title={label}
      aria-label={label}
      aria-expanded={isOpen}
      data-status={shownStatus(activity)}
      onClick={onToggle}
    >
      <Glyph size={15} strokeWidth={1.75} aria-hidden />
    </button>
  );
}

/** What somebody should know of those that are out of sight. */
function statusOfAll(activities: readonly AgentActivity[]): AgentActivity['status'] | undefined {
  // One that runs goes before one that failed, whatever their order: completed, failed, running
  // gives "running". With neither, the result is undefined and the button has no status attribute.
  const states = activities.map(({ status }) => status);
  return (['running', 'failed'] as const).find((status) => states.includes(status));
}
