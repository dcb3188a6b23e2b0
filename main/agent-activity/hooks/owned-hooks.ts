import { isFields, type Fields } from '#shared/fields.ts';
import type { HookConfigForm } from './hook-providers.ts';

/** The command that the application registers, and how its own entries are told from all others. */
export interface OwnedCommand {
  readonly command: string;
  /** What no other command line has in it, whatever program this one was written for. */
  readonly mark: string;
}

interface Handler {
  readonly type: 'command';
  readonly command: string;
  /** In seconds. */
  readonly timeout: number;
  readonly matcher?: string;
}

type HookLists = Readonly<Record<string, readonly unknown[]>>;

/*
 * The hooks in the configuration of an agent program, in one of two layouts:
 *
 *     groups: { "hooks": { "PreToolUse": [{ "matcher": …, "hooks": [handler, …] }, …], … } }
 *     list:   { "version": 1, "hooks": { "preToolUse": [handler, …], … } }
 */

/** Whether the configuration has the application's entries: all as they should be, none, or something else. */
export function inspectOwnedHooks(config: Fields, form: HookConfigForm, owned: OwnedCommand) {
  const lists = readHookLists(config, form);
  if (!lists) return 'needs-repair';
  const found = Object.entries(lists).flatMap(([event, entries]) =>
    listHandlers(entries, form)
      .filter((handler) => isOwned(handler, owned))
      .map((handler) => ({ event, handler })),
  );
  if (found.length === 0) return 'not-configured';
  const events = Object.keys(form.events);
  const areExact =
    found.length === events.length &&
    events.every((event) =>
      found.some((entry) => entry.event === event && isExact(entry.handler, makeHandler(event, form, owned))),
    );
  return areExact ? 'enabled' : 'needs-repair';
}

/**
 * The configuration with the application's entries, or without them. All others stay as they are. Null when the hooks
 * have a form that is not known here.
 */
export function changeOwnedHooks(
  config: Fields,
  form: HookConfigForm,
  owned: OwnedCommand,
  enabled: boolean,
): Fields | null {
  const lists = readHookLists(config, form);
  if (!lists) return null;
  const others = Object.entries(lists).map(([event, entries]) => [event, removeOwned(entries, form, owned)]);
  const hooks: Record<string, readonly unknown[]> = Object.fromEntries(
    // An event that had no entry before is not ours to remove.
    others.filter(([event, entries]) => entries!.length > 0 || lists[event as string]!.length === 0),
  );
  if (enabled) {
    for (const event of Object.keys(form.events)) {
      const handler = makeHandler(event, form, owned);
      hooks[event] = [...(hooks[event] ?? []), form.layout === 'groups' ? { hooks: [handler] } : handler];
    }
    return { ...(form.version !== undefined && { version: form.version }), ...config, hooks };
  }
  const { hooks: _, ...rest } = config;
  return Object.keys(hooks).length > 0 ? { ...config, hooks } : rest;
}

function readHookLists(config: Fields, { version }: HookConfigForm): HookLists | null {
  const hooks = config['hooks'] ?? {};
  const isKnownVersion = version === undefined || (config['version'] ?? version) === version;
  const isKnown = isKnownVersion && isFields(hooks) && Object.values(hooks).every(Array.isArray);
  return isKnown ? (hooks as HookLists) : null;
}

function makeHandler(event: string, { events }: HookConfigForm, { command }: OwnedCommand): Handler {
  return { type: 'command', command, timeout: 2, ...events[event] };
}

function listHandlers(entries: readonly unknown[], { layout }: HookConfigForm): readonly unknown[] {
  return layout === 'list' ? entries : entries.flatMap((group) => readGroup(group) ?? []);
}

function removeOwned(
  entries: readonly unknown[],
  { layout }: HookConfigForm,
  owned: OwnedCommand,
): readonly unknown[] {
  const isOther = (handler: unknown) => !isOwned(handler, owned);
  if (layout === 'list') return entries.filter(isOther);
  return entries.flatMap((group) => {
    const handlers = readGroup(group);
    if (!handlers || handlers.every(isOther)) return [group];
    const others = handlers.filter(isOther);
    return others.length > 0 ? [{ ...(group as Fields), hooks: others }] : [];
  });
}

function readGroup(group: unknown): readonly unknown[] | null {
  return isFields(group) && Array.isArray(group['hooks']) ? group['hooks'] : null;
}

function isOwned(handler: unknown, { mark }: OwnedCommand): boolean {
  return isFields(handler) && typeof handler['command'] === 'string' && handler['command'].includes(mark);
}

/** Further fields, which the user may have added, do not matter. */
function isExact(handler: unknown, expected: Handler): boolean {
  const fields = handler as Fields;
  return Object.entries({ matcher: undefined, ...expected }).every(([name, value]) => fields[name] === value);
}
