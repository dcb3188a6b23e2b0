import { expect, test } from 'vitest';
import { ada } from '../../fixtures/cloud-samples.ts';
import { createCloudAnswers, type CloudQuestion } from './cloud-answers.ts';

/** A page that shows the answer to one question. The test answers when it wants. */
function prepare() {
  const asked: PromiseWithResolvers<string>[] = [];
  const question: CloudQuestion<string> = {
    path: '/projects/1/scopes',
    ask: () => {
      answers.follow(question); // it may go on from what is known
      const next = Promise.withResolvers<string>();
      asked.push(next);
      return next.promise;
    },
  };
  const answers = createCloudAnswers(async () => null);
  answers.belongTo(ada);
  const page = answers.follow(question);
  const leave = page.subscribe(() => {});
  return { answers, asked, question, page, leave };
}

test('a refreshed session leaves what is shown, another account removes it at once', async () => {
  const { answers, asked, question, page } = prepare();
  asked[0]!.resolve('of Ada');
  await answers.refresh(question);
  answers.belongTo({ ...ada, status: 'refreshing', expires_at: ada.expires_at + 3_600_000 });
  expect(page.getState()).toMatchObject({ value: 'of Ada', loading: false });
  void answers.refresh(question);
  answers.belongTo({ ...ada, user_id: 'ben', session_generation: 'g2' });
  expect(page.getState()).toMatchObject({ value: null, loading: true });
  asked[1]!.resolve('of Ada, late');
  asked[2]!.resolve('of Ben');
  await answers.refresh(question);
  expect(page.getState().value).toBe('of Ben');
});

test('a failed refresh keeps the last answer and says why, until the service is back', async () => {
  const { answers, asked, question, page } = prepare();
  asked[0]!.resolve('scopes');
  await answers.refresh(question);
  const again = answers.refresh(question);
  expect(answers.refresh(question)).toBe(again);
  asked[1]!.reject(Object.assign(new Error('No.'), { status: 500 }));
  await again;
  expect(page.getState()).toMatchObject({ value: 'scopes', failure: { message: 'No.', status: 500 } });
  const retried = answers.retryFailed();
  asked[2]!.resolve('new scopes');
  await retried;
  await answers.retryFailed();
  expect(asked).toHaveLength(3);
  expect(page.getState()).toMatchObject({ value: 'new scopes', failure: null });
});

test('an answer from before a change does not hide the change, on whichever page', async () => {
  const { answers, asked, question, page, leave } = prepare();
  const afterwards = answers.changed();
  asked[1]!.resolve('with the new scope');
  await afterwards;
  asked[0]!.resolve('without it');
  await Promise.resolve();
  expect(page.getState().value).toBe('with the new scope');

  leave();
  page.subscribe(() => {})();
  expect(asked).toHaveLength(2); // it is fresh
  await answers.changed();
  answers.follow(question).subscribe(() => {});
  expect(page.getState()).toMatchObject({ value: null, loading: true });
});
