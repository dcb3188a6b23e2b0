import { realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import type {
  ExtensionContext,
  InlineExtension,
  ToolCallEvent,
  ToolResultEvent,
} from '@earendil-works/pi-coding-agent';
import { canonicalPath } from '../../../../files/canonical-path.ts';
import { isSameOrInsidePath } from '../../../../files/path-policy.ts';
import type { PiApproval } from '../../../protocols/pi-rpc/pi-approvals.ts';
import { MARROVEK_AGENT_APPROVAL_PROTOCOL, OUTSIDE_READ_PROTOCOL, OUTSIDE_REASON } from '../worker-wire.ts';
import { toolPaths } from './agent-sdk.ts';

/*
 * Decides before every call of a tool. What only reads runs at once, inside the project or where the user has pointed the
 * agent to. Everything else runs when the user has allowed it.
 */

const READING = ['read', 'grep', 'find', 'ls'];
const WRITING = ['edit', 'write'];
const COMMANDS = ['bash', 'powershell'];

const OUTSIDE = {
  block: true,
  reason: OUTSIDE_REASON,
  terminate: true,
};
const DECLINED = { block: true, reason: 'The user declined this tool action.' };
const UNREAD = {
  block: true,
  reason: 'The user may have changed this file: read it again, then write it with what is new there.',
};

export function createMarroVekPolicyExtension(workspaceRoot: string): InlineExtension {
  /** The state of the files that the agent has read or written, as it knows them. */
  const known = new Map<string, string | undefined>();
  /** A new text for the whole file would take away what the user has written there since. */
  const isUnread = async (toolName: string, target: string): Promise<boolean> =>
    toolName === 'write' && known.get(target) !== (await fileState(target));

  async function decide(event: ToolCallEvent, { ui, signal }: ExtensionContext) {
    const { toolName } = event;
    const ask = (title: string, message: string) => ui.confirm(title, message, signal && { signal });
    const isReading = READING.includes(toolName);
    if (!isReading && !WRITING.includes(toolName)) {
      const approval = approvalOf(event, null);
      return (await ask(MARROVEK_AGENT_APPROVAL_PROTOCOL, JSON.stringify(approval))) ? undefined : DECLINED;
    }

    const target = await locate(event, workspaceRoot);
    const root = await realpath(workspaceRoot);
    const isInside = isSameOrInsidePath(root, target);
    if (isReading) {
      if (toolName === 'read') known.set(target, await fileState(target));
      return isInside || (await ask(OUTSIDE_READ_PROTOCOL, target)) ? undefined : OUTSIDE;
    }
    if (!isInside) return OUTSIDE;
    if (await isUnread(toolName, target)) return UNREAD;
    const approval = approvalOf(event, path.relative(root, target));
    if (!(await ask(MARROVEK_AGENT_APPROVAL_PROTOCOL, JSON.stringify(approval)))) return DECLINED;
    // Answering took time, and a folder on the way may have become a link.
    if ((await locate(event, workspaceRoot)) !== target) return OUTSIDE;
    return (await isUnread(toolName, target)) ? UNREAD : undefined;
  }

  async function noteWritten(event: ToolResultEvent): Promise<void> {
    if (event.toolName !== 'write' || event.isError) return;
    const target = await locate(event, workspaceRoot);
    known.set(target, await fileState(target));
  }

  return {
    name: 'marrovek-policy',
    hidden: true,
    factory(agent) {
      agent.on('tool_call', decide);
      agent.on('tool_result', noteWritten);
    },
  };
}

/** The real place of what the tool would open: it looks for the path in the same way. */
async function locate({ toolName, input }: ToolCallEvent | ToolResultEvent, folder: string): Promise<string> {
  const given = 'path' in input && typeof input.path === 'string' ? input.path : '.';
  const found =
    toolName === 'read'
      ? await toolPaths.resolveReadPathAsync(given, folder)
      : toolPaths.resolveToCwd(given || '.', folder);
  return canonicalPath(found);
}

/** Undefined where there is no file. */
const fileState = (target: string): Promise<string | undefined> =>
  stat(target).then(
    ({ mtimeMs, size }) => `${mtimeMs}:${size}`,
    () => undefined,
  );

function approvalOf({ toolName: tool, toolCallId, input }: ToolCallEvent, target: string | null): PiApproval {
  const kind = COMMANDS.includes(tool) ? 'command' : target === null ? 'tool' : 'file-change';
  return { toolCallId, tool, kind, input, path: target };
}
