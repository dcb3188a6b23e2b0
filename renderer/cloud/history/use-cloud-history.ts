/*
 * Gives a component the commit history of a project and a way to lengthen it. The value held for
 * the question is the state that everything shares: a further page is read on top of it and handed
 * back with learn, so the same answer grows. A failure to load more is kept beside the answer and
 * leaves the commits already held in place.
 */
import { useMemo, useRef, useState } from 'react';
import { useCloud, useCloudAnswer } from '../answers/cloud.ts';
import type { CloudAnswers, CloudQuestion } from '../answers/cloud-answers.ts';
import { cloudFailureOf, type CloudFailure } from '../answers/cloud-requests.ts';
import { readCloudHistory, readMoreCloudHistory, type CloudHistory } from './cloud-history.ts';

/** The commits of a project, page by page. Null asks nothing. */
export function useCloudHistory(projectId: string | null) {
  const { answers, request } = useCloud();
  const question = useMemo(
    () => (projectId === null ? null : createHistoryQuestion(answers, projectId)),
    [answers, projectId],
  );
  const answer = useCloudAnswer(question);
  const [{ isLoadingMore, moreFailure }, setMore] = useState<{
    readonly isLoadingMore: boolean;
    readonly moreFailure: CloudFailure | null;
  }>({ isLoadingMore: false, moreFailure: null });
  // A ref changes at once, while the state seen by a second call before the next render would
  // still say that nothing is loading.
  const isRunning = useRef(false);

  async function loadMore(): Promise<void> {
    if (!question || isRunning.current) return;
    isRunning.current = true;
    setMore({ isLoadingMore: true, moreFailure: null });
    const read = () => answers.follow(question).getState().value;
    const failure = await continueHistory(read).then(
      () => null,
      (reason: unknown) => cloudFailureOf(reason),
    );
    isRunning.current = false;
    setMore({ isLoadingMore: false, moreFailure: failure });
  }

  /** Starts again with what has come meanwhile, such as after a push. */
  async function continueHistory(read: () => CloudHistory | null): Promise<void> {
    for (let held = read(); held !== null && question; held = read()) {
      const longer = await readMoreCloudHistory(request, held);
      // If the held value is another object by now, the longer history was built on an old one. It
      // is dropped, and the loop goes on from the new value.
      if (read() === held) return answers.learn(question, longer);
    }
  }

  return { answer, isLoadingMore, moreFailure, loadMore: () => void loadMore() };
}

function createHistoryQuestion(answers: CloudAnswers, projectId: string): CloudQuestion<CloudHistory> {
  const question: CloudQuestion<CloudHistory> = {
    path: `/content/${encodeURIComponent(projectId)}/commits`,
    // Refers to question from within, which works because the function only looks it up when it is
    // called, after the constant is set.
    ask: (request) => readCloudHistory(request, projectId, answers.follow(question).getState().value),
  };
  return question;
}
