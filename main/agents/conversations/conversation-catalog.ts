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
  /** Its agent no longer has it: it is listed again when the agent tells of it. */
  miss(sessionId: string): void;
  /** Completes when all is on the disk. */
  flush(): Promise<void>;
}

/** Of a removed one enough is kept to know it again when its agent tells of it. */
type Entry = ConversationRecord & { readonly isRemoved?: boolean; readonly isMissing?: boolean };

const VERSION = 1;
/** Changes that come close together are written once. */
const WRITE_DELAY_MS = 1_000;
const MAX_RECORDS = 5_000;

export function createConversationCatalog(filePath: string): ConversationCatalog {
  /** In the order of their last change, oldest first. */
  const known = new Map<string, Entry>();
  let isRead = false;
  let isWritten = true;
  const records = read()
    .catch((error: unknown) => {
      console.warn('The list of conversations could not be read:', describeError(error));
    })
    .then(() => known);
  let timer: NodeJS.Timeout | undefined;
  let writing = Promise.resolve();

  /** What has changed since the start goes before what is stored. */
  async function read(): Promise<void> {
    const text = await readFile(filePath, 'utf8').catch(allowMissing);
    const { version, conversations } = parseFields(text) ?? {};
    if (Number(version) > VERSION) throw new Error('It was written by a newer version.');
    if (Array.isArray(conversations)) {
      const changed = [...known];
      known.clear();
      for (const record of conversations.filter(isRecord)) known.set(record.id, record);
      for (const [id, record] of changed) {
        known.delete(id);
        known.set(id, record);
      }
    } else if (text !== null) await rename(filePath, `${filePath}.corrupt.${Date.now()}`);
    isRead = true;
  }

  function change(apply: () => void): void {
    void records.then(apply);
    isWritten = false;
    timer ??= setTimeout(() => void write(), WRITE_DELAY_MS);
  }

  function write(): Promise<void> {
    clearTimeout(timer);
    timer = undefined;
    writing = writing.then(async () => {
      await records;
      try {
        if (!isRead) await read(); // to write over it would lose the list
        isWritten = true;
        const conversations = [...known.values()].slice(-MAX_RECORDS);
        await writeDurableFile(filePath, JSON.stringify({ version: VERSION, conversations }));
      } catch (error) {
        isWritten = false;
        console.warn('The list of conversations could not be written:', describeError(error));
      }
    });
    return writing;
  }

  function mark(sessionId: string, sign: Pick<Entry, 'isRemoved' | 'isMissing'>): void {
    change(() => {
      const record = known.get(sessionId);
      if (record) known.set(sessionId, { ...record, ...sign });
    });
  }

  return Object.freeze({
    async find(sessionId: string, rootPath: string) {
      const record = (await records).get(sessionId);
      return record?.workspaceRoot === rootPath && !record.isRemoved ? record : null;
    },
    async list(rootPath: string) {
      const listed = [...(await records).values()].filter(
        ({ workspaceRoot, isRemoved, isMissing }) => workspaceRoot === rootPath && !isRemoved && !isMissing,
      );
      return listed.toSorted((one, other) => other.updatedAt.localeCompare(one.updatedAt));
    },
    keep(record: ConversationRecord) {
      // Before the agent has stored it, it cannot be opened again.
      if (!record.isConfirmed) return;
      change(() => {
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
        return !old || (!old.isRemoved && (old.isMissing || old.updatedAt < updatedAt));
      });
      if (news.length === 0) return;
      change(() => {
        for (const { providerSessionId, title, createdAt, updatedAt } of news) {
          const old = native.get(providerSessionId);
          if (old) {
            // Somebody went on with it elsewhere.
            const latest = old.updatedAt < updatedAt ? updatedAt : old.updatedAt;
            known.set(old.id, { ...old, updatedAt: latest, isMissing: false });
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
    remove: (sessionId: string) => mark(sessionId, { isRemoved: true }),
    miss: (sessionId: string) => mark(sessionId, { isMissing: true }),
    flush: async () => (isWritten ? writing : write()),
  });
}

function isRecord(value: unknown): value is ConversationRecord {
  const given = fieldsOf(value);
  return ['id', 'provider', 'providerSessionId', 'workspaceRoot', 'title', 'createdAt', 'updatedAt'].every(
    (name) => typeof given[name] === 'string',
  );
}
