import { RENDERER_ASSET_PATHS } from '../../core/renderer-assets.ts';

/** Where a description names two brands, the earlier one here is meant. */
export const AGENT_BRAND_IDS = [
  'chatgpt',
  'claude',
  'codex',
  'cursor',
  'hermes',
  'manus',
  'opencode',
  'pi',
  'workbuddy',
  'built-in-agent',
] as const;
export type AgentBrandId = (typeof AGENT_BRAND_IDS)[number];

/** How people recognise an agent. What it can do is said elsewhere. */
export interface AgentBrandDefinition {
  readonly id: AgentBrandId;
  readonly displayName: string;
  /** Words that name it in loose descriptions; lower case. */
  readonly aliases: readonly string[];
  /** Brings a picture to the size of the others: some have more empty space around them. */
  readonly assetOpticalScale: number;
  /** Without a dark one, the light one serves both colour modes. */
  readonly assets: { readonly light: string; readonly dark?: string };
}

const { agents } = RENDERER_ASSET_PATHS.icons;

export const AGENT_BRAND_CATALOG: Readonly<Record<AgentBrandId, AgentBrandDefinition>> = {
  chatgpt: defineBrand('chatgpt', 'ChatGPT', ['chatgpt'], agents.chatgpt),
  claude: defineBrand('claude', 'Claude Code', ['claude', 'anthropic'], agents.claude, 0.84),
  codex: defineBrand('codex', 'Codex', ['codex', 'openai'], agents.chatgpt),
  cursor: defineBrand('cursor', 'Cursor', ['cursor'], agents.cursor, 0.84),
  hermes: defineBrand('hermes', 'Hermes Agent', ['hermes'], agents.hermes, 0.82),
  manus: defineBrand('manus', 'Manus', ['manus'], agents.manus),
  opencode: defineBrand('opencode', 'OpenCode', ['opencode'], agents.opencode, 1.3),
  pi: defineBrand('pi', 'Pi Agent', ['pi'], agents.pi, 1.28),
  workbuddy: defineBrand('workbuddy', 'WorkBuddy', ['workbuddy', 'codebuddy'], agents.workbuddy),
  'built-in-agent': defineBrand(
    'built-in-agent',
    'Built-in Agent',
    ['built-in-agent', 'built-in'],
    agents.builtInAgent,
  ),
};

const LEGACY_AGENT_BRAND_IDS: ReadonlyMap<string, AgentBrandId> = new Map([
  ['marrovek-agent', 'built-in-agent'],
  ['workspace-agent', 'built-in-agent'],
  ['workbuddy-china', 'workbuddy'],
  ['workbuddy-international', 'workbuddy'],
]);

interface AgentDescriptor {
  readonly id?: string | null | undefined;
  readonly iconKey?: string | null | undefined;
  readonly label?: string | null | undefined;
}

/** Finds the brand that a description names, if only by a word in its label. */
export function resolveAgentBrand({ id, iconKey, label }: AgentDescriptor): AgentBrandDefinition | null {
  const words = [id, iconKey, label]
    .join(' ')
    .toLowerCase()
    .match(/[a-z0-9]+/g);
  const isNamed = (brandId: AgentBrandId): boolean =>
    AGENT_BRAND_CATALOG[brandId].aliases.some((alias) => words?.includes(alias));
  return getAgentBrand(id) ?? getAgentBrand(iconKey) ?? getAgentBrand(AGENT_BRAND_IDS.find(isNamed));
}

/** Finds a brand by its id, or by one that it has had before. */
export function getAgentBrand(brandId: string | null | undefined): AgentBrandDefinition | null {
  const wanted = brandId?.toLowerCase() ?? '';
  const current = LEGACY_AGENT_BRAND_IDS.get(wanted) ?? AGENT_BRAND_IDS.find((id) => id === wanted);
  return current ? AGENT_BRAND_CATALOG[current] : null;
}

function defineBrand(
  id: AgentBrandId,
  displayName: string,
  aliases: readonly string[],
  assets: AgentBrandDefinition['assets'],
  assetOpticalScale = 1,
): AgentBrandDefinition {
  return { id, displayName, aliases, assets, assetOpticalScale };
}
