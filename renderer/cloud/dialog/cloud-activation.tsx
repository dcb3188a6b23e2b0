/*
 * Maps some routes of the cloud to a title, a description and a drawing that introduce them. The
 * table is partial, so a lookup may give undefined and callers need a fallback. The drawings are
 * put together from small shapes that share one middle line at y = 76, on which badges and dotted
 * links are centred. They return bare SVG children, so whoever renders `Art` has to place it
 * inside an `svg` element.
 */
import { Bot, CalendarClock, FileText, GitBranch, Lock, SquareTerminal, User, Zap } from 'lucide-react';
import type { ReactNode } from 'react';
import type { PageMessageId } from '#localization/message-ids.ts';
import type { CloudRouteId } from './cloud-page-props.ts';

/** What a page is good for, in words and as a drawing. It is for those who have no account or no project yet. */
interface CloudActivation {
  readonly titleId: PageMessageId;
  readonly descriptionId: PageMessageId;
  /**
   * A component and not a finished node. The table above the drawings can name them because
   * function declarations are hoisted; as `const` arrows they would throw when the module loads.
   */
  readonly Art: () => ReactNode;
}

/** All other pages are about the whole project. */
export const CLOUD_ACTIVATIONS: Partial<Record<CloudRouteId, CloudActivation>> = {
  mcp: {
    titleId: 'cloud.route.mcp.label',
    descriptionId: 'cloud.route.mcp.description',
    Art: AgentsArt,
  },
  cli: {
    titleId: 'cloud.route.cli.label',
    descriptionId: 'cloud.route.cli.description',
    Art: TerminalArt,
  },
  'git-sync': {
    titleId: 'cloud.route.git-sync.label',
    descriptionId: 'cloud.route.git-sync.description',
    Art: GitArt,
  },
  automation: {
    titleId: 'cloud.route.automation.label',
    descriptionId: 'automation.page.detail',
    Art: AutomationArt,
  },
  access: {
    titleId: 'cloud.route.access.label',
    descriptionId: 'cloud.route.access.description',
    Art: AccessArt,
  },
};

/* The drawings lie on 176 × 152 units. */

const AGENTS = ['ChatGPT', 'Claude', 'Cursor', 'Manus', 'Hermes', 'Grok'];

function AgentsArt(): ReactNode {
  return (
    <>
      <Folder x={1} y={60} />
      <Link from={57} to={73} />
      <path d="M76 151V30a12 12 0 0 1 12-12h75a12 12 0 0 1 12 12v121" fill="var(--mv-control)" />
      <path d="M116 28h20" />
      {AGENTS.map((name, index) => {
        // Two columns, three rows. Index 3, for example, gives x = 83 + 1 × 44 = 127 and y = 40 +
        // 1 × 34 = 74; the card then ends at 168, inside the frame that ends at 175.
        const [x, y] = [83 + (index % 2) * 44, 40 + Math.floor(index / 2) * 34];
        return (
          <g key={name}>
            <Card x={x} y={y} width={41} height={28} />
            <text x={x + 20.5} y={y + 17} textAnchor="middle" fontSize={8.5}>
              {name}
            </text>
          </g>
        );
      })}
    </>
  );
}

/**
 * The signs have their baselines at 75, 92 and 109, four units below the bars at 71, 88 and 105,
 * so that each sign looks level with its bar. Strokes of no length, such as `h0`, are painted only
 * with round or square line caps, which have to be inherited.
 */
function TerminalArt(): ReactNode {
  return (
    <>
      <Badge x={20} Icon={SquareTerminal} />
      <Link from={41} to={55} />
      <Card x={58} y={32} width={117} height={88} />
      <path d="M69 44h0m8 0h0m8 0h0" strokeWidth={4} />
      <path d="M58 55h117" />
      {['$', '›', '›'].map((sign, line) => (
        <text key={line} x={68} y={75 + line * 17} fontSize={11}>
          {sign}
        </text>
      ))}
      <Bars d="M82 71h62M82 88h80M82 105h46" />
    </>
  );
}

/**
 * The card is the same as in the terminal drawing. The three dots lie at y = 71, 88 and 105, level
 * with the bars, so moving one row means changing both paths.
 */
function GitArt(): ReactNode {
  return (
    <>
      <Badge x={20} Icon={GitBranch} />
      <Link from={41} to={55} />
      <Card x={58} y={32} width={117} height={88} />
      <GitBranch x={67} y={37.5} size={13} strokeWidth={1.5} />
      <Bars d="M88 44h40M160 44h6" />
      <path d="M58 55h117" />
      <path d="M71 71h0m0 17h0m0 17h0" strokeWidth={6} />
      <Bars d="M84 71h52M84 88h38M84 105h46M154 71h12M154 88h12M154 105h12" />
    </>
  );
}

/**
 * The bolt is centred at x = 98, halfway between the left card, which ends at 67, and the right
 * one, which starts at 129.
 */
function AutomationArt(): ReactNode {
  return (
    <>
      <Card x={1} y={42} width={66} height={68} />
      <CalendarClock x={9} y={52} size={16} strokeWidth={1.5} />
      <text x={29} y={64} fontSize={10.5}>
        09:00
      </text>
      <Bars d="M13 82h42M13 96h26" />
      <path d="M75 76h0m8 0h0m31 0h0m8 0h0" strokeWidth={3} />
      <Zap x={88} y={66} size={20} strokeWidth={1.5} />
      <Card x={129} y={53} width={46} height={46} />
      <FileText x={140} y={64} size={24} strokeWidth={1.5} />
    </>
  );
}

function AccessArt(): ReactNode {
  return (
    <>
      <Badge x={20} Icon={User} />
      <Link from={42} to={56} />
      <Folder x={61} y={60} />
      <Lock x={81} y={72} size={14} strokeWidth={1.5} />
      <Link from={120} to={134} />
      <Badge x={156} Icon={Bot} />
    </>
  );
}

/**
 * Spans 19 units to each side of `x`: at x = 20 it ends at 39, and the links beside it start at 41
 * or 42. The icon is 18 wide, hence the offset of 9.
 */
function Badge({ x, Icon }: { readonly x: number; readonly Icon: typeof User }): ReactNode {
  return (
    <>
      <circle cx={x} cy={76} r={19} fill="var(--mv-control)" />
      <Icon x={x - 9} y={67} size={18} strokeWidth={1.5} />
    </>
  );
}

/**
 * 54 wide and 34 high, with `x` and `y` at the top left corner. At x = 1 it ends at 55, just
 * before the link that starts at 57.
 */
function Folder({ x, y }: { readonly x: number; readonly y: number }): ReactNode {
  return <path d={`M${x} ${y}h16l6 6h32v28h-54z`} fill="var(--mv-surface-overlay)" />;
}

function Card(place: Readonly<Record<'x' | 'y' | 'width' | 'height', number>>): ReactNode {
  return <rect {...place} rx={8} fill="var(--mv-surface-overlay)" />;
}

/**
 * The pattern repeats every 5.1 units, so a link from 41 to 55 gets three dots, at 0, 5.1 and
 * 10.2.
 */
function Link({ from, to }: { readonly from: number; readonly to: number }): ReactNode {
  return <path d={`M${from} 76H${to}`} strokeDasharray="0.1 5" strokeWidth={2.5} />;
}

/** They stand for words. */
function Bars({ d }: { readonly d: string }): ReactNode {
  return <path d={d} strokeWidth={5} opacity={0.25} />;
}
