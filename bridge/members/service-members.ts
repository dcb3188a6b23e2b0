/*
 * Builds the members of optional services. The kit's arguments tell which families are present,
 * their tables are turned into functions with the shared member forms, and the results are merged
 * into one object.
 */
import type { BridgeKit } from '#runtime/port.ts';
import type { AgentAttachmentBridge } from '#shared/agents/agent-attachment-bridge.ts';
import { isBridgeMember, type BridgeMember, type BridgeTable } from '#shared/bridge-member.ts';
import { familyArgument, SERVICE_FAMILIES, type ServiceBridge } from '#shared/service-families.ts';
import { agentAttachmentMembers } from './agent-attachment-members.ts';
import type { MemberForms } from './member-forms.ts';

/** The members of those services that the main process has named. */
export function serviceMembers(
  kit: BridgeKit,
  forms: MemberForms,
): Partial<ServiceBridge & AgentAttachmentBridge> {
  const isPresent = (family: string) => kit.arguments.includes(familyArgument(family));
  // An absent family adds no table, so its members do not exist at all, rather than being there
  // and failing.
  const tables = Object.entries(SERVICE_FAMILIES).flatMap(([name, table]) =>
    isPresent(name) ? [table] : [],
  );
  // Later spreads win, so the attachment members would replace a table's member of the same name.
  // Without agents the last spread is of `false`, which adds nothing.
  return {
    ...Object.assign({}, ...tables.map((table) => membersOf(table, forms))),
    ...(isPresent('agents') && agentAttachmentMembers(kit)),
  };
}

function membersOf(table: BridgeTable, forms: MemberForms): object {
  // The override must follow the spread: a subscription from a table then gets the guarded form,
  // which takes a listener that is no function without ever calling it.
  const create: Record<BridgeMember['form'], (channel: string, shape: BridgeMember['shape']) => unknown> = {
    ...forms,
    subscription: forms.guardedSubscription,
  };
  const members = Object.entries(table).map(([name, entry]) => [
    name,
    isBridgeMember(entry) ? create[entry.form](entry.channel, entry.shape) : membersOf(entry, forms),
  ]);
  return Object.fromEntries(members);
}
