/*
 * Sends messages to real workers through the window's one scheduler, and checks the answers, the
 * errors and what is left behind. The tests share that scheduler, so a job left over from one
 * would show up in the snapshot of the next. What the fixture worker does depends on the message
 * it gets.
 */
import { expect, test, vi } from 'vitest';
import script from '../../fixtures/obedient.worker.ts?worker&url';
import { documentOperationQueue } from '../moves/resource-operation-queue.ts';
import { editorTaskScheduler } from './editor-task-scheduler.ts';
import { acquireEditorWorker, runEditorWorker } from './editor-workers.ts';
import { retireEditorTasks } from './retire-editor-tasks.ts';
import { bindEditorTaskSignal } from './task-signal-owners.ts';

const MIB = 1024 * 1024;
const owner = { scope: 'folder:/garden', instance: 'plan.xlsx', generation: 1 };
const isRunning = () => editorTaskScheduler.snapshot().some(({ state }) => state === 'running');

/** Answers with the message itself. */
const work = { script, inputBytes: 1, timeoutMs: 600_000, decode: (answer: unknown) => answer };

test('the first answer counts, and the worker ends with it', async () => {
  const bytes = new ArrayBuffer(8);
  const answer = await runEditorWorker('spreadsheet', { ...work, message: { bytes }, transfer: [bytes] });
  // The sent buffer is detached by the transfer, so the answer is compared with a fresh one of
  // equal length.
  expect(answer).toEqual({ bytes: new ArrayBuffer(8) });
  expect(bytes.detached).toBe(true);
  expect(editorTaskScheduler.snapshot()).toEqual([]);
});

// Each row overrides part of the common work. The infinite limit and the excessive size are
// refused before a worker exists; the size is one byte over the 26 MiB that this kind allows at
// most.
test.each([
  ['a failure in the worker', { message: 'fail' }, 'It is broken.'],
  ['a script that is not there', { message: 1, script: '/gone.js' }, 'Editor worker failed.'],
  ['a message that cannot be sent', { message: () => {} }, 'could not be cloned'],
  ['no answer', { message: 'be silent', timeoutMs: 50 }, 'Editor worker exceeded the 50 ms limit.'],
  ['no sensible limit', { message: 1, timeoutMs: Infinity }, 'must be a positive finite number'],
  ['too much input', { message: 1, inputBytes: 26 * MIB + 1 }, 'Editor task input exceeds its budget.'],
  [
    'an answer that makes no sense',
    {
      message: 1,
      decode() {
        throw new Error('Not a sheet.');
      },
    },
    'Not a sheet.',
  ],
])('%s is told, and leaves no worker behind', async (_case, run, message) => {
  await expect(runEditorWorker('office-text', { ...work, ...run })).rejects.toThrow(message);
  expect(editorTaskScheduler.snapshot()).toEqual([]);
});

test('the work for a document ends with it, also when only its signal is known', async () => {
  // Nothing aborts this signal; it serves only to find the owner.
  const { signal } = new AbortController();
  bindEditorTaskSignal(signal, owner);
  const run = runEditorWorker('office-validation', { ...work, signal, message: 'be silent' });
  // Attached before the retirement, so that the rejection finds a handler when it comes.
  const outcome = expect(run).rejects.toMatchObject({
    name: 'AbortError',
    message: 'Editor task cancelled.',
  });
  // From here on a worker exists, so retiring stops it, and the unanswered question fails by its
  // closed signal.
  await vi.waitUntil(isRunning);
  await documentOperationQueue.run([{ storageIdentity: owner.scope, resource: owner.instance }], async () => {
    await retireEditorTasks(owner.scope, owner.instance);
    await outcome;
    const late = acquireEditorWorker('office-text', { script, inputBytes: 1, signal });
    await expect(late).rejects.toThrow('The document is being moved or closed.');
  });
});

test('a worker that is kept answers until it is given back', async () => {
  const { port, closed, close } = await acquireEditorWorker('markdown-index', { script, inputBytes: 1 });
  const answers: unknown[] = [];
  port.addEventListener('message', ({ data }) => answers.push(data));
  port.postMessage('one');
  port.postMessage('two');
  // Two messages bring four answers here, while askEditorWorker would take just the next one.
  await vi.waitUntil(() => answers.length === 4);
  expect(answers).toContain('two');
  await close();
  expect(closed.aborted).toBe(true);
});
