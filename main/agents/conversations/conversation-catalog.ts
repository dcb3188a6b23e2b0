import { randomUUID } from 'node:crypto';
import { readFile, rename } from 'node:fs/promises';
import type { ConversationRecord } from '#local-api/agents/conversation/conversation.ts';
import type { AgentHistoryPage } from '#local-api/agents/runtimes/history-port.ts';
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

const VERSION = 1;
/** Changes that come close together are written once. */
const WRITE_DELAY_MS = 1_000;
const MAX_RECORDS = 5_000;

export function createConversationCatalog(filePath: string): ConversationCatalog {
  /** In the order of their last change, oldest first. */
  const records = read();
  let timer: NodeJS.Timeout | undefined;
  let writing = Promise.resolve();

  async function read(): Promise<Map<string, ConversationRecord>> {
    const known = new Map<string, ConversationRecord>();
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

  function change(apply: (known: Map<string, ConversationRecord>) => void): void {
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
      return record?.workspaceRoot === rootPath ? record : null;
    },
    async list(rootPath: string) {
      const known = [...(await records).values()].filter(({ workspaceRoot }) => workspaceRoot === rootPath);
      return known.toSorted((one, other) => other.updatedAt.localeCompare(one.updatedAt));
    },
    keep(record: ConversationRecord) {
      // Before the agent has stored it, it cannot be opened again.
      if (!record.isConfirmed) return;
      change((known) => {
        known.delete(record.id);
        known.set(record.id, record);
      });
    },
    async addFound(
      runtimeId: string,
      rootPath: string,
      { sessions, sourceScopeId = 'default' }: AgentHistoryPage,
    ) {
      const known = await records;
      const native = new Set([...known.values()].map(({ providerSessionId }) => providerSessionId));
      const found = sessions.filter(({ providerSessionId }) => !native.has(providerSessionId));
      if (found.length === 0) return;
      change(() => {
        for (const { providerSessionId, title, createdAt, updatedAt } of found) {
          const id = randomUUID();
          known.set(id, {
            id,
            runtimeId,
            provider: runtimeId,
            providerSessionId,
            sourceScopeId,
            workspaceRoot: rootPath,
            title,
            createdAt,
            updatedAt,
            terminalState: 'idle',
            selectedModel: null,
            lastSequence: 0,
            isConfirmed: true,
          });
        }
      });
    },
    remove: (sessionId: string) => change((known) => void known.delete(sessionId)),
    flush: async () => (timer ? write() : writing),
  });
}

function isRecord(value: unknown): value is ConversationRecord {
  const given = fieldsOf(value);
  return ['id', 'provider', 'providerSessionId', 'workspaceRoot', 'title', 'createdAt', 'updatedAt'].every(
    (name) => typeof given[name] === 'string',
  );
}
