import type { AgentQuestionPrompt } from '#shared/agents/contract/display.ts';
import { fieldsOf, type Fields } from '#shared/fields.ts';
import type { AgentEvent, TellEvent } from '../agent-events/agent-event.ts';
import { recordsOf, textOf } from './agent-records.ts';

/*
 * What the user's tool servers ask, which agents pass on alike: to fill in a form, to open a page in the browser, or just
 * for a yes.
 */

export interface ServerRequest {
  readonly reason: string;
  /** The page to open; null for a form. */
  readonly address: string | null;
  readonly form: readonly FormField[];
}

interface FormField {
  readonly name: string;
  readonly prompt: AgentQuestionPrompt;
  /** The answer as the server wants it. */
  readonly read: (answer: readonly string[]) => unknown;
}

const MAX_FIELDS = 100;
const MAX_ADDRESS_LENGTH = 8_192;
const INPUTS = {
  number: 'number',
  integer: 'number',
  email: 'email',
  uri: 'url',
  date: 'date',
  'date-time': 'datetime-local',
} as const;

/** Null for what nobody could answer here. */
export function readServerRequest(server: unknown, request: Fields, schema: unknown): ServerRequest | null {
  const { mode = 'form', message, url } = request;
  const reason = `${textOf(server, 160)}: ${textOf(message, 4_000)}`;
  if (mode === 'form') return { reason, address: null, form: readForm(fieldsOf(schema)) };
  const page = mode === 'url' ? URL.parse(textOf(url)) : null;
  const isOpenable = page && /^https?:$/u.test(page.protocol) && page.username + page.password === '';
  if (!isOpenable || page.href.length > MAX_ADDRESS_LENGTH) return null;
  return { reason, address: page.href, form: [] };
}

export function tellServerRequest(
  requestId: string,
  { reason, address, form }: ServerRequest,
  event: TellEvent,
): AgentEvent {
  if (form.length > 0) {
    return event('question.requested', { requestId, reason, questions: form.map(({ prompt }) => prompt) });
  }
  const kind = address === null ? 'tool' : 'link';
  const availableDecisions = ['accept', 'decline'] as const;
  return event('approval.requested', {
    requestId,
    kind,
    title: '',
    command: address,
    reason,
    availableDecisions,
  });
}

/** With a row for each field. */
export function fillForm(form: readonly FormField[], rows: readonly (readonly string[])[]): object {
  const filled = form.map(({ name, read }, index) => [name, read(rows[index] ?? [])] as const);
  return Object.fromEntries(filled.filter(([, value]) => value !== undefined));
}

function readForm({ properties, required }: Fields): readonly FormField[] {
  const needed: readonly unknown[] = Array.isArray(required) ? required : [];
  return Object.entries(fieldsOf(properties))
    .slice(0, MAX_FIELDS)
    .map(([name, given]) => {
      const schema = fieldsOf(given);
      const label = textOf(schema['title'], 160) || name;
      const description = textOf(schema['description'], 1_000);
      if (schema['type'] === 'boolean') return { name, ...readBox(schema, label, description) };
      const choices = choicesOf(schema['type'] === 'array' ? fieldsOf(schema['items']) : schema);
      const { prompt, read } = choices.size > 0 ? readChoice(schema, choices) : readText(schema);
      const isOptional = !needed.includes(name) && { optional: true as const };
      return { name, prompt: { header: label, question: description, ...isOptional, ...prompt }, read };
    });
}

/** A box to tick: one that stays empty says no. */
function readBox({ default: given }: Fields, label: string, description: string): Omit<FormField, 'name'> {
  const prompt = { header: '', question: '', multiple: true, custom: false, optional: true } as const;
  return {
    prompt: { ...prompt, options: [{ label, description }], given: given === true ? [label] : [] },
    read: (answer) => answer.length > 0,
  };
}

function readChoice({ type, default: given }: Fields, choices: ReadonlyMap<string, string>) {
  const labels = [...choices.keys()];
  const presets: readonly unknown[] = [given ?? []].flat();
  return {
    prompt: {
      multiple: type === 'array',
      custom: false,
      options: labels.map((label) => ({ label, description: '' })),
      given: labels.filter((label) => presets.includes(choices.get(label))),
    },
    read(answer: readonly string[]) {
      const values = answer.map((label) => choices.get(label));
      return type === 'array' && values.length > 0 ? values : values[0];
    },
  };
}

function readText({
  type,
  format,
  default: given,
  minimum: min,
  maximum: max,
  minLength,
  maxLength,
}: Fields) {
  const input = INPUTS[(type === 'string' ? format : type) as keyof typeof INPUTS] ?? 'text';
  const limits = Object.entries({ min, max, minLength, maxLength }).filter(([, limit]) =>
    Number.isFinite(limit),
  );
  const step = type === 'number' && { step: 'any' as const };
  return {
    prompt: {
      multiple: false,
      custom: true,
      options: [],
      input: { type: input, ...step, ...Object.fromEntries(limits) },
      given: input === 'datetime-local' ? [] : [typeof given === 'number' ? `${given}` : textOf(given)],
    },
    read([text]: readonly string[]): unknown {
      if (text === undefined) return undefined;
      if (input === 'number') return Number(text);
      return input === 'datetime-local' ? new Date(text).toISOString() : text;
    },
  };
}

/** Their values, by what people read. */
function choicesOf({ enum: values, enumNames: names, oneOf, anyOf }: Fields): ReadonlyMap<string, string> {
  const titles: readonly unknown[] = Array.isArray(names) ? names : [];
  const plain = (Array.isArray(values) ? values : []).map((value: unknown, index) => ({
    const: value,
    title: titles[index],
  }));
  const choices = [...plain, ...recordsOf(oneOf ?? anyOf)].map(({ const: given, title }) => {
    const value = textOf(given);
    return { value, label: textOf(title, 300) || value };
  });
  const isClear = new Set(choices.map(({ label }) => label)).size === choices.length;
  return new Map(choices.map(({ value, label }) => [isClear ? label : `${label} (${value})`, value]));
}
