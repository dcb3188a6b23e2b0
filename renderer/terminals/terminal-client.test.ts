/*
 * Starts terminal clients whose connection always fails and checks whether they end the shell.
 * That depends on whether the client created the shell itself or found it in the storage.
 */
import { expect, test, vi } from 'vitest';
import { createTerminalClient, type TerminalDesktop } from './terminal-client.ts';

const project = { projectId: 'garden', generation: 'one', rootPath: '/garden' } as never;
const size = { cols: 80, rows: 24 };
const colors = { foreground: [0, 0, 0], background: [255, 255, 255] } as const;

test('a shell that cannot be reached is ended by who has started it, and by nobody else', async () => {
  // Behaves like the storage of a browser, but the test can write to it directly.
  const stored = new Map<string, string>();
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
    removeItem: (key: string) => void stored.delete(key),
  };
  // Answers that the shell has ended and been cleaned up, and counts the calls.
  const end = vi.fn(async (request: object) => ({
    ...request,
    desiredLifecycle: 'terminated',
    cleanup: 'confirmed',
  }));
  const desktop = {
    onSessionRuntimeFailure: () => () => {},
    createTerminal: async () => ({ instanceId: 'shell' }),
    connectTerminalSession: () => Promise.reject(new Error('Nobody answers.')),
    terminateItemExecution: end,
  } as unknown as TerminalDesktop;
  // Each call makes a new client on the same storage, as after a reload.
  const open = () => {
    const unheard = { onEntries() {}, onFailure() {}, onInputFailure() {} };
    return createTerminalClient({ desktop, project, itemId: 'tab', launcherId: null, storage, ...unheard });
  };

  await expect(open().start(size, colors)).rejects.toThrow('Nobody answers.');
  expect(end).toHaveBeenCalledOnce();

  // Now the shell is already on record from an earlier creation, so the failed start leaves it
  // running and the count stays at one.
  stored.set('marrovek-terminal:tab', JSON.stringify({ creationId: 'before', instanceId: 'shell' }));
  await expect(open().start(size, colors)).rejects.toThrow('Nobody answers.');
  expect(end).toHaveBeenCalledOnce();
});
