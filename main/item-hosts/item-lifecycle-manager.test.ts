/*
 * Tests the manager's boxes together with the real supervisor; the dialogs are replaced by
 * scripted presses. Each box is recorded, so the tests can compare the order, texts and buttons
 * the user would see. The last test calls the supervisor directly.
 */
import { expect, test, vi } from 'vitest';
import type { MessageBox } from '#runtime/port.ts';
import type { NativeTranslator } from '../localization/native-catalog-loader.ts';
import { codedError } from '#shared/coded-error.ts';
import { createItemLifecycleManager } from './item-lifecycle-manager.ts';
import { createItemLifecycleSupervisor, type ExecutionIdentity } from './item-lifecycle-supervisor.ts';

const projectContext = { projectId: 'project', generation: 'one', rootPath: '/garden' };
/**
 * Calls with the same arguments name the same execution, because `creationId` is fixed.
 */
const terminal = (itemId: string, ownerId = 1): ExecutionIdentity => ({
  ownerId,
  projectContext,
  kind: 'terminal',
  itemId,
  creationId: 'first',
});

/** The user presses buttons by their texts, one in each box. */
function setUp(...presses: readonly string[]) {
  const lifecycle = createItemLifecycleSupervisor();
  const boxes: MessageBox[] = [];
  const ask = async (box: MessageBox) => {
    boxes.push(box);
    // Matches by ending, since labels carry a prefix: 'stubborn' finds 'terminal · stubborn'. Once
    // the presses are used up, 'done' is pressed, which ends the loop.
    return box.buttons.findIndex((button) => button.endsWith(presses[boxes.length - 1] ?? 'done'));
  };
  // Returns the message id as the text, so expectations do not depend on a language.
  const t = ((id: string) => id) as NativeTranslator;
  const manage = createItemLifecycleManager({ lifecycle, dialogs: { ask }, t });
  return { lifecycle, boxes, manage };
}

test('what would not end can be ended from a box of the system, again and again', async () => {
  const { lifecycle, boxes, manage } = setUp('stubborn', 'terminate', 'stubborn', 'retry');
  const execution = lifecycle.reserve(terminal('stubborn'));
  const close = vi.fn(async () => {});
  // Just the first close fails; the retry then reaches the plain mock and succeeds.
  close.mockRejectedValueOnce(codedError('HOST_CLOSE_UNCONFIRMED', 'It is still there.'));
  const release = vi.fn();
  lifecycle.attach(execution, { host: { exited: false, close }, release });
  lifecycle.reserve(terminal('of-another-window', 2));

  await manage(1);
  // The first line is enough: the box for one execution adds its consequence after a line break.
  expect(boxes.map(({ detail }) => detail?.split('\n')[0])).toEqual([
    'native.execution.inventory',
    'native.execution.state.pending',
    'native.execution.inventory',
    'native.execution.state.unconfirmed',
    'native.execution.empty',
  ]);
  expect(boxes[0]!.buttons).toEqual(['terminal · stubborn', 'native.execution.done']);
  // Closed twice, released once: the failed attempt must not release.
  expect([close.mock.calls.length, release.mock.calls.length]).toEqual([2, 1]);
});

test('six at a time are shown, and the first ones come again after the last', async () => {
  const { lifecycle, boxes, manage } = setUp('next', 'next');
  for (let n = 1; n <= 7; n += 1) lifecycle.reserve(terminal(`tab-${n}`));
  // Both calls share one flow, hence three boxes and not six. With 7 executions the pages hold 6
  // and 1, plus 'next' and 'done': 8, then 3, then 8 again.
  await Promise.all([manage(1), manage(1)]);
  expect(boxes.map(({ buttons }) => buttons.length)).toEqual([8, 3, 8]);
});

test('an execution that was ended before it began never begins, and an operation ends only one', () => {
  const { lifecycle } = setUp();
  // Ending comes before reserving here, and the supervisor has to remember it. A second end keeps
  // the first operation id.
  lifecycle.terminate(terminal('late'), 'end-late');
  expect(() => lifecycle.reserve(terminal('late'))).toThrow('has been terminated');
  expect(lifecycle.terminate(terminal('late'), 'again').operationId).toBe('end-late');
  lifecycle.reserve(terminal('other'));
  expect(() => lifecycle.reserve({ ...terminal('other'), creationId: 'second' })).toThrow('already owns');
  expect(() => lifecycle.terminate(terminal('other'), 'end-late')).toThrow('belongs to another execution');
  expect(() => lifecycle.terminate(terminal('unknown'), 'end-unknown', true)).toThrow('is not registered');
});
