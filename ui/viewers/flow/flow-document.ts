import { isFields, type Fields } from '#shared/fields.ts';
import { writeFields } from '../../documents/models/unknown-fields.ts';

/*
 * A flow is a list of steps, each a prompt for one agent. What a newer version has added to the file stays in the records,
 * unseen, and is written back after the fields that are known here.
 */

export type ZodirAdozAgentId = 'codex' | 'claude-code' | 'cursor-cli' | 'opencode';

export interface ZodirAdozStep {
  /** The same through all edits; no other step of the flow has it. */
  readonly id: string;
  /** One of `ZODIRADOZ_AGENT_OPTIONS`, or an agent that is not known here. */
  readonly agent: string;
  readonly prompt: string;
  readonly enabled: boolean;
}

/** Nobody writes so many, and with a million of them the window would stand still. */
const MAX_STEPS = 20_000;
const OTHER_ENTRIES = Symbol('other entries');

export interface ZodirAdozDocument {
  /** "zodiradoz", unless the file says otherwise. */
  readonly kind: unknown;
  /** 1, unless the file says otherwise. */
  readonly version: unknown;
  readonly title: string;
  readonly description: string;
  /** Never empty once it has been read. */
  readonly steps: readonly ZodirAdozStep[];
  /** What else stands in the list of steps, with its places there. */
  readonly [OTHER_ENTRIES]?: readonly (readonly [number, unknown])[];
}

/** The texts of a flow that has none of its own. */
export interface ZodirAdozDocumentDefaults {
  readonly title: string;
  readonly prompts: readonly [string, string];
}

export type ZodirAdozParseResult =
  | { readonly ok: true; readonly document: ZodirAdozDocument }
  /** The document is then the one that a reset would write. */
  | { readonly ok: false; readonly error: string; readonly document: ZodirAdozDocument };

export interface ZodirAdozAgentOption {
  readonly id: ZodirAdozAgentId;
  readonly label: string;
  readonly provider: string;
  readonly tone: 'green' | 'orange' | 'slate' | 'blue';
}

export const ZODIRADOZ_AGENT_OPTIONS = [
  { id: 'codex', label: 'Codex', provider: 'OpenAI', tone: 'green' },
  { id: 'claude-code', label: 'Claude Code', provider: 'Anthropic', tone: 'orange' },
  { id: 'cursor-cli', label: 'Cursor CLI', provider: 'Cursor', tone: 'slate' },
  { id: 'opencode', label: 'OpenCode', provider: 'OpenCode', tone: 'blue' },
] as const satisfies readonly ZodirAdozAgentOption[];

export function getZodirAdozAgent(agentId: string): ZodirAdozAgentOption {
  return ZODIRADOZ_AGENT_OPTIONS.find(({ id }) => id === agentId) ?? ZODIRADOZ_AGENT_OPTIONS[0];
}

export function isZodirAdozFile(name: string, type?: string | null): boolean {
  return type === 'workflow' || /\.zodiradoz(?:\.json)?$/i.test(name);
}

export function createZodirAdozStep(agent: string = 'codex'): ZodirAdozStep {
  return { id: createStepId(), agent, prompt: '', enabled: true };
}

export function createStepId(): string {
  return `step_${crypto.randomUUID().replaceAll('-', '').slice(0, 12)}`;
}

export function createDefaultZodirAdozDocument({
  title,
  prompts,
}: ZodirAdozDocumentDefaults): ZodirAdozDocument {
  const steps = prompts.map((prompt) => ({ ...createZodirAdozStep(), prompt }));
  return { kind: 'zodiradoz', version: 1, title, description: '', steps };
}

export function parseZodirAdozDocument(
  content: string | null | undefined,
  defaults: ZodirAdozDocumentDefaults,
): ZodirAdozParseResult {
  try {
    const value: unknown = isText(content) ? JSON.parse(content) : {};
    return { ok: true, document: readFlow(value ?? {}, defaults) };
  } catch (error) {
    return { ok: false, error: (error as Error).message, document: createDefaultZodirAdozDocument(defaults) };
  }
}

/** Fails where an edit would write over something that is no flow. */
function readFlow(value: unknown, defaults: ZodirAdozDocumentDefaults): ZodirAdozDocument {
  if (!isFields(value)) throw new TypeError('The file holds no flow.');
  const { kind = 'zodiradoz', version = 1, title, description } = value;
  const isOlderForm = !Array.isArray(value['steps']) && Array.isArray(value['blocks']);
  const entries = value[isOlderForm ? 'blocks' : 'steps'] ?? [];
  if (!Array.isArray(entries)) throw new TypeError('The steps are no list.');
  if (entries.length > MAX_STEPS) throw new RangeError('The flow has too many steps.');

  const found = entries.filter(isFields).map(readStep);
  const steps = found.length > 0 ? found : defaults.prompts.map((prompt) => readStep({ prompt }));
  return {
    ...(isOlderForm ? without(value, 'blocks') : value),
    kind,
    version,
    title: isText(title) ? title : defaults.title,
    description: typeof description === 'string' ? description : '',
    steps: withOwnIds(steps),
    [OTHER_ENTRIES]: [...entries.entries()].filter(([, entry]) => !isFields(entry)),
  };
}

function readStep(fields: Fields): ZodirAdozStep {
  const { id, agent, enabled, content } = fields;
  const isOlderForm = (fields['prompt'] ?? null) === null && typeof content === 'string';
  const prompt = isOlderForm ? content : fields['prompt'];
  return {
    ...(isOlderForm ? without(fields, 'content') : fields),
    id: isText(id) ? id : '',
    agent: isText(agent) ? agent : 'codex',
    prompt: isText(prompt) ? prompt : '',
    enabled: enabled !== false,
  };
}

/**
 * Steps that were copied by hand, or written without an id, get one. It is the same at every reading: so two windows name
 * them alike, and a row stays the same row when the file changes.
 */
function withOwnIds(steps: readonly ZodirAdozStep[]): readonly ZodirAdozStep[] {
  const taken = new Set(steps.map(({ id }) => id));
  const seen = new Set(['']);
  let number = 0;
  const nextId = (): string => {
    let id: string;
    do {
      number += 1;
      id = `step_${number.toString(16).padStart(12, '0')}`;
    } while (taken.has(id));
    return id;
  };
  return steps.map((step) => {
    if (seen.has(step.id)) return { ...step, id: nextId() };
    seen.add(step.id);
    return step;
  });
}

export function serializeZodirAdozDocument(document: ZodirAdozDocument): string {
  const { kind, version, title, description } = document;
  const written = document.steps.length > 0 ? document.steps : [createZodirAdozStep(), createZodirAdozStep()];
  const steps: unknown[] = written.map((step) => {
    const { id, agent, prompt, enabled } = step;
    return writeFields({ id, agent, prompt, enabled }, step);
  });
  for (const [place, entry] of document[OTHER_ENTRIES] ?? []) steps.splice(place, 0, entry);
  const fields = writeFields({ kind, version, title, description, steps }, document);
  return `${JSON.stringify(fields, null, 2)}\n`;
}

/** The files that a prompt speaks of, as "@notes/plan.md"; each once, with its sign. */
export function extractZodirAdozMentions(prompt: string): readonly string[] {
  return [...new Set(prompt.match(/(?<![^\s([{,])@[\w./-]+/g))];
}

export interface CompiledZodirAdozRun {
  /** Those that are switched on and have a prompt. */
  readonly enabledSteps: number;
  readonly promptBundle: string;
}

export function compileZodirAdozRun({ title, description, steps }: ZodirAdozDocument): CompiledZodirAdozRun {
  const runnable = steps.filter(({ enabled, prompt }) => enabled && isText(prompt));
  const sections = runnable.map(
    ({ agent, prompt }, index) => `## Step ${index + 1}: ${getZodirAdozAgent(agent).label}\n${prompt.trim()}`,
  );
  const parts = [`# ${title}`, description && `\n${description}`, '', ...sections];
  return { enabledSteps: runnable.length, promptBundle: parts.join('\n\n').trim() };
}

/** Words, not only blanks. */
function isText(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}

function without(fields: Fields, name: string): Fields {
  return Object.fromEntries(Object.entries(fields).filter(([other]) => other !== name));
}
