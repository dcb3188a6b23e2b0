import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { createConversationCatalog } from './conversation-catalog.ts';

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
