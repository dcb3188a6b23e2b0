import { randomUUID } from 'node:crypto';
import { readFile, rename } from 'node:fs/promises';
import type { ConversationRecord } from '#local-api/agents/conversation/conversation.ts';
import type { AgentHistoryPage } from '#local-api/agents/runtimes/agent-history.ts';
import { allowMissing } from '#local-api/files/allow-missing.ts';
import { writeDurableFile } from '#local-api/files/durable-file.ts';
import { describeError } from '#shared/describe-error.ts';
import { fieldsOf, parseFields } from '#shared/fields.ts';

/**
 * The conversations that can be opened again. What was said in them is kept by their agents; this knows their names and
 * where to ask. When it cannot be read or written, that costs the list, never a conversation.
 */
export interface ConversationCatalog {
  find(sessionId: string, rootPath: string): Promise<ConversationRecord | null>;
  /** Newest first. */
  list(rootPath: string): Promise<readonly ConversationRecord[]>;
  keep(record: ConversationRecord): void;
  /** Takes up what an agent keeps itself, and was never opened here. */
  addFound(runtimeId: string, rootPath: string, page: AgentHistoryPage): Promise<void>;
  remove(sessionId: string): void;
  /** Completes when all is on the disk. */
  flush(): Promise<void>;
}

/** Of a removed one enough is kept to know it again when its agent tells of it. */
type Entry = ConversationRecord & { readonly isRemoved?: boolean };

const VERSION = 1;
/** Changes that come close together are written once. */
const WRITE_DELAY_MS = 1_000;
const MAX_RECORDS = 5_000;

export function createConversationCatalog(filePath: string): ConversationCatalog {
  /** In the order of their last change, oldest first. */
  const records = read();
  let timer: NodeJS.Timeout | undefined;
  let writing = Promise.resolve();

  async function read(): Promise<Map<string, Entry>> {
    const known = new Map<string, Entry>();
    try {
      const text = await readFile(filePath, 'utf8').catch(allowMissing);
      if (text === null) return known;
      const stored = parseFields(text)?.['conversations'];
      if (Array.isArray(stored)) {
        for (const record of stored.filter(isRecord)) known.set(record.id, record);
      } else await rename(filePath, `${filePath}.corrupt.${Date.now()}`);
    } catch (error) {
      console.warn('The list of conversations could not be read:', describeError(error));
    }
    return known;
  }

  function change(apply: (known: Map<string, Entry>) => void): void {
    void records.then(apply);
    timer ??= setTimeout(() => void write(), WRITE_DELAY_MS);
  }

  function write(): Promise<void> {
    clearTimeout(timer);
    timer = undefined;
    writing = writing.then(async () => {
      const conversations = [...(await records).values()].slice(-MAX_RECORDS);
      await writeDurableFile(filePath, JSON.stringify({ version: VERSION, conversations })).catch(
        (error: unknown) =>
          console.warn('The list of conversations could not be written:', describeError(error)),
      );
    });
    return writing;
  }

  return Object.freeze({
    async find(sessionId: string, rootPath: string) {
      const record = (await records).get(sessionId);
      return record?.workspaceRoot === rootPath && !record.isRemoved ? record : null;
    },
    async list(rootPath: string) {
      const known = [...(await records).values()].filter(
        ({ workspaceRoot, isRemoved }) => workspaceRoot === rootPath && !isRemoved,
      );
      return known.toSorted((one, other) => other.updatedAt.localeCompare(one.updatedAt));
    },
    keep(record: ConversationRecord) {
      // Before the agent has stored it, it cannot be opened again.
      if (!record.isConfirmed) return;
      change((known) => {
        if (known.get(record.id)?.isRemoved) return; // its process tells of it while it ends
        const { providerSessionId } = record;
        for (const [id, other] of known) {
          // It may have been found in the agent's own list a moment ago.
          if (id === record.id || other.providerSessionId === providerSessionId) known.delete(id);
        }
        known.set(record.id, record);
      });
    },
    async addFound(runtimeId: string, rootPath: string, { sessions }: AgentHistoryPage) {
      const native = new Map([...(await records).values()].map((each) => [each.providerSessionId, each]));
      const news = sessions.filter(({ providerSessionId, updatedAt }) => {
        const old = native.get(providerSessionId);
        return !old || (!old.isRemoved && old.updatedAt < updatedAt);
      });
      if (news.length === 0) return;
      change((known) => {
        for (const { providerSessionId, title, createdAt, updatedAt } of news) {
          const old = native.get(providerSessionId);
          if (old) {
            known.set(old.id, { ...old, updatedAt }); // somebody went on with it elsewhere
            continue;
          }
          const id = randomUUID();
          known.set(id, {
            id,
            provider: runtimeId,
            providerSessionId,
            workspaceRoot: rootPath,
            title,
            createdAt,
            updatedAt,
            selectedModel: null,
            isConfirmed: true,
          });
        }
      });
    },
    remove: (sessionId: string) =>
      change((known) => {
        const record = known.get(sessionId);
        if (record) known.set(sessionId, { ...record, isRemoved: true });
      }),
    flush: async () => (timer ? write() : writing),
  });
}

function isRecord(value: unknown): value is ConversationRecord {
  const given = fieldsOf(value);
  return ['id', 'provider', 'providerSessionId', 'workspaceRoot', 'title', 'createdAt', 'updatedAt'].every(
    (name) => typeof given[name] === 'string',
  );
}
