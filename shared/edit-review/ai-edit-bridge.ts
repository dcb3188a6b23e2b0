import { request, subscription } from '../bridge-member.ts';
import type { AiEditRequest } from './ai-edit-records.ts';

/** What others have changed in a folder. A page hears of it from its first question on. */
export const aiEditBridge = {
  getLatestAiEditReviewRequest: request<{ rootPath: string }, AiEditRequest | null>(
    'ai-edit-review:get-latest',
  ),
  /**
   * What is changed while an agent is at a turn, but for the files of `othersPaths`. Asked at its start and, with `isOver`,
   * at its end.
   */
  reviewTurnEdits: request<
    {
      readonly rootPath: string;
      readonly turnId: string;
      readonly isOver: boolean;
      /** It may have ended while nobody looked. */
      readonly endedAtMs?: number | undefined;
      readonly othersPaths: readonly string[];
    },
    AiEditRequest | null
  >('ai-edit-review:turn'),
  onAiEditReviewUpdated: subscription<{ readonly rootPath: string; readonly request: AiEditRequest }>(
    'ai-edit-review:updated',
  ),
};
