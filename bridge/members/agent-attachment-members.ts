import type { BridgeKit, Wire } from '#runtime/port.ts';
import type { AgentAttachmentBridge } from '#shared/agents/agent-attachment-bridge.ts';

const MAX_FILES = 32;
const MAX_BYTES_IN_FLIGHT = 25 * 1024 * 1024;

export function agentAttachmentMembers(kit: Pick<BridgeKit, 'pathOf' | 'request'>): AgentAttachmentBridge {
  /** Read in the page and not yet taken by the main process, by all calls together. */
  let bytesInFlight = 0;

  return {
    async stageAgentAttachments({ files: given, rootPath, epoch, projectContext }) {
      const files = Array.isArray(given) ? (given as readonly File[]) : [];
      if (files.length === 0 || files.length > MAX_FILES) {
        throw new Error('Select between 1 and 32 attachment files.');
      }
      const stage = (sources: Record<string, Wire>) =>
        kit.request('agent:reference-stage', {
          rootPath,
          epoch,
          projectContext: { ...projectContext },
          ...sources,
        });
      const attachments = files.map((file) => ({ file, path: kit.pathOf(file) }));
      const inline = attachments.filter(({ path }) => path.trim() === '');
      if (inline.length === 0) return stage({ sourcePaths: attachments.map(({ path }) => path) });

      if (inline.some(({ file }) => !Number.isSafeInteger(file.size) || file.size <= 0)) {
        throw new Error('The selected attachment is empty or invalid.');
      }
      const bytes = inline.reduce((sum, { file }) => sum + file.size, 0);
      if (bytesInFlight + bytes > MAX_BYTES_IN_FLIGHT) {
        throw new Error('Attachments exceed the 25 MB in-flight safety limit. Try fewer files at a time.');
      }
      bytesInFlight += bytes;
      try {
        const sources = [];
        for (const attachment of attachments) {
          sources.push(
            inline.includes(attachment) ? await readInline(attachment.file) : { path: attachment.path },
          );
        }
        return await stage({ sources });
      } finally {
        bytesInFlight -= bytes;
      }
    },
  };
}

async function readInline(file: File): Promise<{ readonly name: string; readonly bytes: Uint8Array }> {
  const bytes = new Uint8Array(await file.arrayBuffer());
  if (bytes.length !== file.size) throw new Error('The selected attachment changed while it was being read.');
  return { name: file.name, bytes };
}
