/*
 * Mounts a small component that follows a folder's edits and shows the request id of the unseen
 * edit in its current document, with a faked bridge behind it. The first request comes from the
 * initial query, the second through the listener, and the page text tells which one is marked.
 */
import type { ReactNode } from 'react';
import { expect, test, vi } from 'vitest';
import { createAiEditFile } from '#shared/edit-review/ai-edit-diff.ts';
import type { AiEditRequest } from '#shared/edit-review/ai-edit-records.ts';
import { render } from '#ui/fixtures/render.tsx';
import { useLatestAiEditRequest, useUnseenAiEditFile } from './use-latest-ai-edit-request.ts';

const describe = (id: string): AiEditRequest => ({
  id,
  sessionId: '',
  files: [createAiEditFile({ requestId: id, path: 'a.md', before: '', after: id, status: 'modified' })],
});

test('what an agent has changed is marked until its reader opens another document', async () => {
  let tell: (update: { rootPath: string; request: AiEditRequest }) => void;
  const desktop = {
    getLatestAiEditReviewRequest: async () => describe('first'),
    onAiEditReviewUpdated: (listener: typeof tell) => {
      tell = listener;
      return () => {};
    },
  } as never;
  function Document({ path }: { readonly path: string }): ReactNode {
    useLatestAiEditRequest(desktop, '/garden');
    return useUnseenAiEditFile('/garden', path)?.requestId ?? 'nothing';
  }
  const redraw = render(<Document path="a.md" />);
  const expectMarks = (request: string) => vi.waitFor(() => expect(document.body.textContent).toBe(request));
  await expectMarks('first');
  // Leaving a.md runs the effect cleanup that records its file id as seen, so coming back shows
  // nothing.
  redraw(<Document path="b.md" />);
  redraw(<Document path="a.md" />);
  await expectMarks('nothing');
  // Ids are remembered, not paths, so a newer change to the same document is marked again.
  tell!({ rootPath: '/garden', request: describe('second') });
  await expectMarks('second');
});
