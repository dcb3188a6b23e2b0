/*
 * Connects a bridge table with the functions that answer it, and sends events the other way, to
 * one page or to all windows. Answers have the same nested shape as the table, so both are walked
 * together until a member with a channel is reached.
 */
import type { DesktopRuntime, Page, RequestEvent, Wire } from '#runtime/port.ts';
import {
  isBridgeMember,
  type BridgeEvent,
  type BridgeMember,
  type BridgeTable,
} from '#shared/bridge-member.ts';
import type { TrustedIpcMain } from './trusted-ipc.ts';

/** An answer for each request and each message of a table. */
export type AnswersOf<Table> = {
  /**
   * Events are dropped from the keys, since the main process sends them and nobody answers them. A
   * nested table becomes a nested set of answers.
   */
  readonly [
    Name in keyof Table as Table[Name] extends BridgeEvent ? never : Name
  ]: Table[Name] extends BridgeMember<unknown, (given: infer Given) => infer Answer>
    ? (event: RequestEvent, given: Given) => Answer
    : AnswersOf<Table[Name]>;
};

/** Answers all that pages ask and say by this table. */
export function answerRequests<Table extends BridgeTable>(
  ipc: TrustedIpcMain,
  table: Table,
  answers: AnswersOf<Table>,
): void {
  for (const [name, answer] of Object.entries(answers as Record<string, never>)) {
    const entry = table[name]!;
    if (isBridgeMember(entry)) answerMember(ipc, entry, answer);
    else answerRequests(ipc, entry, answer);
  }
}

function answerMember(
  ipc: TrustedIpcMain,
  { form, channel }: BridgeMember,
  answer: (event: RequestEvent, given: Wire) => unknown,
): void {
  // A message has no reply, so its result is dropped. A missing payload becomes an empty object,
  // which lets answers destructure it.
  if (form === 'message') ipc.on(channel, (event, given) => void answer(event, given ?? {}));
  else ipc.handle(channel, async (event, given) => (await answer(event, given ?? {})) as Wire);
}

/** Does nothing when the page is gone. */
export function tellPage<Event>({ send }: Page, event: BridgeEvent<Event>, payload: NoInfer<Event>): void {
  send(event.channel, payload as Wire);
}

export function tellWindows<Event>(
  { windows }: Pick<DesktopRuntime, 'windows'>,
  event: BridgeEvent<Event>,
  payload: NoInfer<Event>,
): void {
  for (const { page } of windows()) tellPage(page, event, payload);
}
