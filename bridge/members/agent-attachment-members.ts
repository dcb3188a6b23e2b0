/*
 * Stages files as attachments for an agent: a file with a path goes as that path, one made in the
 * page as its name and bytes. A call checks all its files first, then reserves room for the bytes,
 * reads them, sends everything in one request and gives the room back.
 */
import type { BridgeKit } from '#runtime/port.ts';
import { agentAttachmentBridge, type AgentAttachmentBridge } from '#shared/agents/agent-attachment-bridge.ts';
import type { AttachmentSource } from '#shared/agents/contract/references.ts';
import { membersOf } from './members-of.ts';

const MAX_FILES = 32;
const MAX_BYTES_IN_FLIGHT = 25 * 1024 * 1024;

export function agentAttachmentMembers(kit: BridgeKit): AgentAttachmentBridge {
  const { stage } = membersOf(agentAttachmentBridge, kit);
  /** Read in the page and not yet taken by the main process, by all calls together. */
  let bytesInFlight = 0;

  return {
    async stageAgentAttachments({ files, ...target }) {
      if (files.length === 0 || files.length > MAX_FILES) {
        throw new Error('Select between 1 and 32 attachment files.');
      }
      // The path is looked up once per file, and the same result decides both what is counted and
      // what is read.
      const attachments = files.map((file) => ({ file, path: kit.pathOf(file) }));
      const inline = attachments.filter(({ path }) => path === '');
      if (inline.some(({ file }) => file.size === 0)) {
        throw new Error('The selected attachment is empty or invalid.');
      }
      const bytes = inline.reduce((sum, { file }) => sum + file.size, 0);
      if (bytesInFlight + bytes > MAX_BYTES_IN_FLIGHT) {
        throw new Error('Attachments exceed the 25 MB in-flight safety limit. Try fewer files at a time.');
      }
      // Reserved before the first await, so a call made meanwhile already sees it: with 20 MB
      // under way, 6 more are refused.
      bytesInFlight += bytes;
      try {
        const sources: AttachmentSource[] = [];
        // Read one after another, which keeps the sources in the order of the files.
        for (const { file, path } of attachments)
          sources.push(path === '' ? await readInline(file) : { path });
        return await stage({ ...target, sources });
      } finally {
        // Also runs when reading or sending fails; otherwise that room would stay taken for as
        // long as the page lives.
        bytesInFlight -= bytes;
      }
    },
  };
}

async function readInline(file: File): Promise<AttachmentSource> {
  const bytes = new Uint8Array(await file.arrayBuffer());
  // The room was reserved by `file.size`, so content of another length would no longer match the
  // count.
  if (bytes.length !== file.size) throw new Error('The selected attachment changed while it was being read.');
  return { name: file.name, bytes };
}
