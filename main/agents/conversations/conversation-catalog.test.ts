import { mkdirSync, renameSync, rmdirSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import type { ConversationRecord } from '#local-api/agents/conversation/conversation.ts';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { createConversationCatalog, type ConversationCatalog } from './conversation-catalog.ts';

const record = (id: string): ConversationRecord => ({
  id,
  provider: 'aster',
  providerSessionId: `native-${id}`,
  workspaceRoot: '/project',
  title: id,
  createdAt: `2026-01-0${id}T00:00:00.000Z`,
  updatedAt: `2026-01-0${id}T00:00:00.000Z`,
  selectedModel: null,
  isConfirmed: true,
});
const titlesOf = async (catalog: ConversationCatalog) =>
  (await catalog.list('/project')).map(({ title }) => title);

test('a removed conversation stays away, and one that went on elsewhere comes first', async () => {
  const file = path.join(makeTestFolder(), 'conversations.json');
  const page = (...days: readonly number[]) => ({
    supported: true,
    nextCursor: null,
    sessions: days.map((day, index) => {
      const updatedAt = `2026-01-0${day}T00:00:00.000Z`;
      return {
        providerSessionId: `native-${index}`,
        title: `Title ${index}`,
        createdAt: updatedAt,
        updatedAt,
      };
    }),
  });
  const first = createConversationCatalog(file);
  await first.addFound('aster', '/project', page(3, 2, 1));
  const [removed, , last] = await first.list('/project');
  first.remove(removed!.id);
  await first.addFound('aster', '/project', page(9, 2, 8));
  await first.flush();

  const titles = async () =>
    (await createConversationCatalog(file).list('/project')).map(({ title }) => title);
  expect(await titles()).toEqual(['Title 2', 'Title 1']);

  // It is opened here, under the name that it has here.
  first.keep({ ...last!, id: 'open', title: 'Opened' });
  await first.flush();
  expect(await titles()).toEqual(['Title 1', 'Opened']);
});

test('a disk that fails for a while costs nothing of the list', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const file = path.join(makeTestFolder(), 'conversations.json');
  const before = createConversationCatalog(file);
  before.keep(record('1'));
  await before.flush();

  renameSync(file, `${file}.aside`);
  mkdirSync(file); // neither read nor written
  const catalog = createConversationCatalog(file);
  catalog.keep(record('2'));
  await catalog.flush();
  expect(await titlesOf(catalog)).toEqual(['2']);
  rmdirSync(file);
  renameSync(`${file}.aside`, file);
  await catalog.flush();
  expect(await titlesOf(createConversationCatalog(file))).toEqual(['2', '1']);
});

test('a conversation that its agent has lost is listed again when the agent tells of it', async () => {
  const catalog = createConversationCatalog(path.join(makeTestFolder(), 'conversations.json'));
  catalog.keep(record('1'));
  catalog.miss('1');
  expect(await titlesOf(catalog)).toEqual([]);
  const unknown = new Date(0).toISOString();
  const found = { providerSessionId: 'native-1', title: 'Found', createdAt: unknown, updatedAt: unknown };
  await catalog.addFound('aster', '/project', { sessions: [found], nextCursor: null });
  expect(await catalog.list('/project')).toMatchObject([
    { id: '1', title: '1', updatedAt: record('1').updatedAt },
  ]);
});
