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
import type { MessageFormatter } from '#localization/message-formatter.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { AgentActivity } from '#shared/agents/contract/display.ts';
import { ActivityDetail } from './activity-detail.tsx';
import { describeActivity, type ActivityGlyph } from './activity-view.ts';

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
  const { t } = useLocalization();
  const [openId, setOpenId] = useState<string | null>(null);
  const open = activities.find(({ id }) => id === openId);
  return (
    <div className="agent-tool-group">
      <div className="agent-tool-rail">
        {activities.map((activity) => {
          const { id } = activity;
          const label = nameActivity(activity, t);
          const Glyph = GLYPHS[describeActivity(activity).glyph];
          return (
            <button
              key={id}
              type="button"
              title={label}
              aria-label={label}
              aria-expanded={id === openId}
              data-status={statusOf(activity)}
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

/** In words what its sign and its colour say. */
function nameActivity(activity: AgentActivity, t: MessageFormatter): string {
  const { glyph, subject } = describeActivity(activity);
  const title = t(`agent.tool.${glyph}`);
  const name = subject === '' ? title : t('agent.activity.named', { title, subject });
  const status = statusOf(activity);
  if (status === 'failed') return `${name}\n${t('agent.status.failed')}`;
  return status === 'cancelled' ? `${name}\n${t('agent.turn.status.interrupted')}` : name;
}

/** What was cut short has not been done; a plan only stays as it was. */
function statusOf({ kind, status }: AgentActivity): AgentActivity['status'] {
  if (status !== 'unknown') return status;
  return kind === 'plan' ? 'completed' : 'cancelled';
}
