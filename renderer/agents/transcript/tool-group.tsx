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
import { useState, type ReactNode } from 'react';
import type { AgentActivity } from '#shared/agents/contract/display.ts';
import { ActivityDetail } from './activity-detail.tsx';
import { describeActivity, isActivityRunning, type ActivityGlyph } from './activity-view.ts';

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

/** What an agent has done in one go: a row of signs, and below it the one that somebody looks into. */
export function ToolGroup({ activities }: { readonly activities: readonly AgentActivity[] }): ReactNode {
  const [openId, setOpenId] = useState<string | null>(null);
  const open = activities.find(({ id }) => id === openId);
  return (
    <div className="agent-tool-group">
      <div className="agent-tool-rail">
        {activities.map((activity) => {
          const { id, label, status } = activity;
          const Glyph = GLYPHS[describeActivity(activity).glyph];
          return (
            <button
              key={id}
              type="button"
              title={label}
              aria-label={label}
              aria-expanded={id === openId}
              data-status={isActivityRunning(activity) ? 'running' : status}
              onClick={() => setOpenId(id === openId ? null : id)}
            >
              <Glyph size={15} strokeWidth={1.75} aria-hidden />
            </button>
          );
        })}
      </div>
      {open && <ActivityDetail activity={open} />}
    </div>
  );
}
