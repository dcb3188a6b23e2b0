import type { BridgeKit } from '#runtime/port.ts';
import { describeError } from '#shared/describe-error.ts';
import {
  documentFlushBridge,
  type DocumentSessionBridge,
} from '#shared/documents/document-session-bridge.ts';
import { membersOf } from './members-of.ts';

type Saver = Parameters<DocumentSessionBridge['onDocumentSessionFlushRequested']>[0];

const MAX_MESSAGE_LENGTH = 500;

export function documentSessionMembers(
  kit: BridgeKit,
): Pick<DocumentSessionBridge, 'onDocumentSessionFlushRequested'> {
  const { onRequested, answer } = membersOf(documentFlushBridge, kit);
  const savers = new Map<symbol, Saver>();

  // A page that has not come so far has no documents, and must not keep the window from closing.
  onRequested((request) => void save(request));

  async function save(request: Parameters<Saver>[0]): Promise<void> {
    const { requestId } = request;
    try {
      await Promise.all([...savers.values()].map(async (saver) => saver(request)));
      answer({ requestId, ok: true });
    } catch (error) {
      answer({ requestId, ok: false, error: describeError(error).slice(0, MAX_MESSAGE_LENGTH) });
    }
  }

  return {
    onDocumentSessionFlushRequested(saver) {
      const key = Symbol('saver');
      savers.set(key, saver);
      return () => void savers.delete(key); // it does not keep the saver itself
    },
  };
}
