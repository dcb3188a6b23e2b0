/*
 * Takes a drop on a conversation, or a paste, apart into what a draft can hold. The hook returns
 * two drag handlers and the last failure: hovering decides whether a drop is offered, and dropping
 * has the transfer classified, resolved through the desktop bridge and handed to the conversation
 * as references, or as plain text where a path is not taken. Pasting shares only the test of what
 * the agent accepts, and leaves it to the caller to add the files.
 */
import { useState, type DragEvent } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { acceptsAgentAttachment } from '#shared/agents/contract/reference-input.ts';
import type { AgentCapabilities } from '#shared/agents/contract/runtime.ts';
import type { ResourceTransferBridge } from '#shared/files/resource-transfer-bridge.ts';
import { isDataResourceUri } from '#ui/core/data-resource-path.ts';
import {
  classifyReferenceDataTransfer,
  hasReferenceDataTransferSource,
} from '#ui/explorer/tree/explorer-reference-drag.ts';
import { resolveDroppedFiles } from '../../files/transfer/dropped-files.ts';
import type { AgentConversation } from '../conversation/agent-conversation.ts';

type Desktop = Pick<ResourceTransferBridge, 'claimResourceDrop' | 'inspectResourceDrop'>;

/** Takes what is dropped on a conversation into its draft. */
export function useReferenceDrop(
  desktop: Desktop,
  { references, appendText }: AgentConversation,
  projectId: string,
  capabilities: AgentCapabilities | undefined,
) {
  const { t } = useLocalization();
  const [failure, setFailure] = useState<string | null>(null);

  async function take(transfer: DataTransfer): Promise<void> {
    const source = await resolveDroppedFiles(
      desktop,
      classifyReferenceDataTransfer(transfer),
      'agent-reference',
    );
    switch (source.kind) {
      case 'workspace-entries': {
        // A null workspaceId counts as this project. From another one a drop passes only if each
        // entry is a data resource URI; one ordinary path among them refuses the whole drop.
        const isElsewhere = source.workspaceId !== null && source.workspaceId !== projectId;
        if (isElsewhere && !source.entries.every(({ path }) => isDataResourceUri(path))) {
          return setFailure(t('agent.reference.workspaceMismatch'));
        }
        return references.addEntries(source.entries);
      }
      case 'local-entries': {
        references.addFiles(source.entries.filter(isFile).map(({ file }) => file));
        // One at a time, so that paths which end up as text are appended in the order of the
        // entries.
        for (const { path } of source.entries.filter((entry) => !isFile(entry))) {
          // A folder is not copied: outside of the project, its path must do.
          if (!(await references.addPath(path))) appendText(path);
        }
        return;
      }
      case 'files':
        return references.addFiles(source.files);
      case 'text':
        if (!(await references.addPath(source.text))) appendText(source.text);
        return;
      case 'none':
    }
  }

  return {
    failure,
    onDragOver(event: DragEvent) {
      if (!hasReferenceDataTransferSource(event.dataTransfer)) return;
      event.preventDefault();
      event.stopPropagation();
      event.dataTransfer.dropEffect = isRefused(event.dataTransfer, capabilities) ? 'none' : 'copy';
    },
    onDrop(event: DragEvent) {
      if (!hasReferenceDataTransferSource(event.dataTransfer)) return;
      event.preventDefault();
      event.stopPropagation();
      setFailure(null);
      // take classifies the transfer before its first await, which matters because a browser lets
      // the dropped data be read only while the event is being handled.
      take(event.dataTransfer).catch(() => setFailure(t('agent.reference.failed')));
    },
  };
}

/** While something hovers, a page knows only the kinds of its files. */
function isRefused({ items }: DataTransfer, capabilities: AgentCapabilities | undefined): boolean {
  const files = [...items].filter(({ kind }) => kind === 'file');
  // One accepted file is enough for the drop to be offered. Without the length test, a drag that
  // holds no files would be refused, since every is true of an empty list.
  return (
    capabilities !== undefined &&
    files.length > 0 &&
    files.every(({ type: mime }) => !acceptsAgentAttachment(capabilities, { mime }))
  );
}

function isFile({ entryType }: { readonly entryType: 'file' | 'directory' }): boolean {
  return entryType === 'file';
}

/** The files of the clipboard that go along. A table of a spreadsheet is also there as a picture, and is text. */
export function pastedFiles(
  clipboard: DataTransfer,
  capabilities: AgentCapabilities | undefined,
): readonly File[] {
  const files = [...clipboard.files];
  const lines = clipboard
    .getData('text/plain')
    .split('\n')
    .filter((line) => line.trim() !== '');
  // Lines that end in the name of a pasted file do not count as text: /tmp/a.png beside the file
  // a.png keeps the file, while a line such as 12 kg makes the result empty.
  const isText = lines.some((line) => !files.some(({ name }) => line.trim().endsWith(name)));
  if (isText) return [];
  const accepted = files.filter(
    ({ type: mime, name }) => !capabilities || acceptsAgentAttachment(capabilities, { mime, name }),
  );
  // A picture alone says in the draft why the agent does not take it.
  return accepted.length > 0 || lines.length > 0 ? accepted : files;
}
