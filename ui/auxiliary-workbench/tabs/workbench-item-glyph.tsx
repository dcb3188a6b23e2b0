/*
 * Draws the small sign that stands for a tab, in the strip as well as in the menu and the
 * launcher. The status and the running flag only go into the attributes of the wrapper; the icon
 * depends on the kind and the icon key.
 */
import { History, Plus, SquareTerminal } from 'lucide-react';
import type { ReactNode } from 'react';
import { resolveAgentBrand } from '../../kit/agent-brands/agent-brand-catalog.ts';
import { AgentBrandImage } from '../../kit/agent-brands/agent-brand-image.tsx';
import type { WorkbenchItemSnapshot } from '../workbench-item.ts';
import { LAUNCHER_KIND } from '../workbench-store.ts';

interface WorkbenchItemGlyphProps {
  readonly kind: string;
  readonly snapshot: Pick<WorkbenchItemSnapshot, 'iconKey' | 'status' | 'running'>;
}

/** The sign of a tab: its agent or its kind, and whether something runs in it. */
export function WorkbenchItemGlyph({ kind, snapshot }: WorkbenchItemGlyphProps): ReactNode {
  const { iconKey = null, status, running } = snapshot;
  return (
    <span
      className={`desktop-terminal-chat-tab-status${running ? ' is-running' : ''}`}
      data-status={status}
      aria-hidden
    >
      {drawIcon(kind, iconKey)}
    </span>
  );
}

function drawIcon(kind: string, iconKey: string | null): ReactNode {
  // A known brand wins over everything else. The history key comes before the kind, so a launcher
  // that is browsing a history shows that sign instead of the plus.
  const brand = resolveAgentBrand({ iconKey });
  if (brand) return <AgentBrandImage brandId={brand.id} width={16} height={16} />;
  const Icon = iconKey === 'history' ? History : kind === LAUNCHER_KIND ? Plus : SquareTerminal;
  return <Icon size={15} strokeWidth={1.75} />;
}
