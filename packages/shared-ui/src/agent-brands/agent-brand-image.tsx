import {
  Bot,
  Brackets,
  BriefcaseBusiness,
  Feather,
  Hand,
  MessageCircle,
  Pi,
  Send,
  Terminal,
  TextCursor,
  type LucideIcon,
  type LucideProps,
} from 'lucide-react';
import type { ReactNode } from 'react';
import type { AgentBrandId } from './agent-brand-catalog.ts';

/** Signs of our own, not the makers' logos. */
const MARKS: Readonly<Record<AgentBrandId, LucideIcon>> = {
  chatgpt: MessageCircle,
  claude: Feather,
  codex: Terminal,
  cursor: TextCursor,
  hermes: Send,
  manus: Hand,
  opencode: Brackets,
  pi: Pi,
  workbuddy: BriefcaseBusiness,
  'built-in-agent': Bot,
};

interface AgentBrandImageProps extends Omit<LucideProps, 'ref'> {
  readonly brandId: AgentBrandId;
}

/** The sign of an agent, in the colour of the text around it; its name stands beside it. */
export function AgentBrandImage({ brandId, ...attributes }: AgentBrandImageProps): ReactNode {
  const Mark = MARKS[brandId];
  return <Mark size={16} strokeWidth={1.75} aria-hidden {...attributes} />;
}
