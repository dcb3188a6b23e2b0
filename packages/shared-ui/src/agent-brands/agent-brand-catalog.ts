/** How people recognise an agent. What it can do is said elsewhere. */
export interface AgentBrandDefinition {
  readonly id: AgentBrandId;
  readonly displayName: string;
  /** Words that name it in loose descriptions; lower case. */
  readonly aliases: readonly string[];
}

/** Where a description names two brands, the earlier one here is meant. */
const AGENT_BRAND_CATALOG = [
  { id: 'chatgpt', displayName: 'ChatGPT', aliases: ['chatgpt'] },
  { id: 'claude', displayName: 'Claude Code', aliases: ['claude', 'anthropic'] },
  { id: 'codex', displayName: 'Codex', aliases: ['codex', 'openai'] },
  { id: 'cursor', displayName: 'Cursor', aliases: ['cursor'] },
  { id: 'hermes', displayName: 'Hermes Agent', aliases: ['hermes'] },
  { id: 'manus', displayName: 'Manus', aliases: ['manus'] },
  { id: 'opencode', displayName: 'OpenCode', aliases: ['opencode'] },
  { id: 'pi', displayName: 'Pi Agent', aliases: ['pi'] },
  { id: 'workbuddy', displayName: 'WorkBuddy', aliases: ['workbuddy', 'codebuddy'] },
  { id: 'built-in-agent', displayName: 'Built-in Agent', aliases: ['built-in-agent', 'built-in'] },
] as const;

export type AgentBrandId = (typeof AGENT_BRAND_CATALOG)[number]['id'];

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
  return (
    getAgentBrand(id) ??
    getAgentBrand(iconKey) ??
    AGENT_BRAND_CATALOG.find(({ aliases }) => aliases.some((alias: string) => words?.includes(alias))) ??
    null
  );
}

/** Finds a brand by its id, or by one that it has had before. */
function getAgentBrand(brandId: string | null | undefined): AgentBrandDefinition | undefined {
  const wanted = brandId?.toLowerCase() ?? '';
  const current = LEGACY_AGENT_BRAND_IDS.get(wanted) ?? wanted;
  return AGENT_BRAND_CATALOG.find(({ id }) => id === current);
}
