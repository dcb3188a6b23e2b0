/*
 * Plays through the life of a comparison with loads that the test settles by hand: a change of
 * file, a late answer, a failure and a second try.
 */
import { expect, test, vi } from 'vitest';
import { render } from '#ui/fixtures/render.tsx';
import { AsyncDiffModelView, type DiffModelDefinition } from './async-diff-model-view.tsx';

test('a comparison shows for its own file only, and can be tried again', async () => {
  // Collects the open loads in order, so the test can choose which one ends first and how.
  const loads: { path: string; signal: AbortSignal; answer: (text: string) => void; fail: () => void }[] = [];
  const definition: DiffModelDefinition<string, string> = {
    loadIdentity: (path) => path,
    load: (path, signal) =>
      new Promise((answer, reject) => {
        loads.push({ path, signal, answer, fail: () => reject(new Error('no worker')) });
      }),
    renderModel: ({ props, model }) => `${props}: ${model}`,
  };
  const view = (path: string) => <AsyncDiffModelView definition={definition} props={path} />;
  const draw = render(view('a.docx'));
  const text = () => document.body.textContent;

  await vi.waitFor(() => expect(loads).toHaveLength(1));
  draw(view('b.docx'));
  await vi.waitFor(() => expect(loads).toHaveLength(2));
  expect(loads[0]!.signal.aborted).toBe(true);
  loads[0]!.answer('too late');
  loads[1]!.fail();
  await vi.waitFor(() => expect(text()).toContain('no worker'));
  expect(text()).not.toContain('too late');
  document.querySelector('button')!.click();
  await vi.waitFor(() => expect(loads).toHaveLength(3));
  loads[2]!.answer('one word');
  // Compares the whole text, so neither the error nor the retry button may be left.
  await vi.waitFor(() => expect(text()).toBe('b.docx: one word'));
});
