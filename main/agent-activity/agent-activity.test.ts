/*
 * Runs the agent activity of the main process with real folders, links and sockets, and with a
 * fake page and ipc around it. The setup registers a hook and subscribes the page; each opened
 * terminal then sends its reports as single frames over the socket, and what the page is sent
 * gathers in one list. A report completes when its socket closes, but the event may follow later,
 * so the tests wait until the list is long enough before they compare.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import type { DesktopRuntime } from '#runtime/port.ts';
import type { AgentActivityEvent } from '#shared/agent-activity/agent-activity.ts';
import type { HookPayload } from '#shared/agent-activity/hook-frame.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';
import { startAgentActivity } from './agent-activity.ts';

/** The service as the main process has it, with one page that listens. The hook of Claude Code is registered. */
async function setUp() {
  const home = makeTestFolder();
  // Code that looks up HOME from here on finds the test folder, not the home of whoever runs the
  // test.
  vi.stubEnv('HOME', home);
  for (const folder of ['application/out', 'garden/beds', 'elsewhere']) {
    mkdirSync(path.join(home, folder), { recursive: true });
  }
  writeFileSync(path.join(home, 'application/out/marrovek-agent-hook.mjs'), '');
  for (const file of ['garden/a.md', 'elsewhere/b.md']) writeFileSync(path.join(home, file), '');
  // Leads out of the project: garden/link/b.md really lies in elsewhere.
  symlinkSync('../elsewhere', path.join(home, 'garden/link'));
  // Leads into the project by another name: way-in/a.md is garden/a.md.
  symlinkSync('garden', path.join(home, 'way-in'));

  const events: AgentActivityEvent[] = [];
  // The fake ipc registers its handlers with this map's own set, so ask can call them by the name
  // of their channel.
  const answers = new Map<string, (event: object, given?: object) => Promise<unknown>>();
  const page = { id: 1, on() {}, send: (_channel: string, event: never) => void events.push(event) };
  const facts = { folders: { application: path.join(home, 'application') }, scriptProgram: 'node' };
  const activity = startAgentActivity({
    runtime: { facts, findPage: () => page } as unknown as DesktopRuntime,
    ipc: { handle: answers.set.bind(answers), on: answers.set.bind(answers) } as unknown as TrustedIpcMain,
    userDataPath: path.join(home, 'data'),
  });
  onTestFinished(activity.closeAll);
  const ask = (name: string, given?: object) => answers.get(`agent-activity:${name}`)!({ page }, given);
  // Must come before a terminal is opened: one whose hook is not registered gets no variables, as
  // the codex terminal below shows.
  await ask('enrollment-set', { providerId: 'claude', enabled: true });
  await ask('subscribe');

  async function open(terminalSessionId: string, launcherId: string) {
    const workspaceRoot = path.join(home, 'garden');
    const variables = await activity.open({ terminalSessionId, workspaceRoot, webContentsId: 1 }, launcherId);
    const token = variables['MARROVEK_AGENT_ACTIVITY_TOKEN']!;
    /** Completes when the other side has taken or refused it. */
    async function report(eventName: string, payload: Partial<HookPayload>, more: object = {}) {
      // With the same session and call id by default, a later report meets the claim of an earlier
      // one unless the test says otherwise.
      const call = { sessionId: 's', toolCallId: '1', toolName: 'Read', input: {} };
      const frame = {
        schemaVersion: 1,
        terminalSessionId,
        providerId: 'claude',
        token,
        payload: { eventName, cwd: workspaceRoot, ...call, ...payload },
        ...more,
      };
      const socket = connect(variables['MARROVEK_AGENT_ACTIVITY_ENDPOINT']!);
      // A socket error without a listener would be thrown and break the test. The close that is
      // awaited next comes after an error too.
      socket.on('error', () => {}).end(`${JSON.stringify(frame)}\n`);
      await new Promise((resolve) => socket.once('close', resolve));
    }
    return { variables, token, report };
  }
  // Empties the list, so each part of a test counts its events from zero again.
  const told = () => events.splice(0).map(({ phase, files }) => [phase, ...files]);
  return { home, activity, ask, open, events, told };
}

test('a tool call marks its files from its begin to its end, in the project only', async () => {
  const { home, open, told, events, ask } = await setUp();
  const { report } = await open('one', 'claude');
  // In turn: through a link to another folder, up and out of the project, an absolute path
  // elsewhere, the project itself, and a file that cannot be read because it does not exist.
  const outside = ['link/b.md', '../elsewhere/b.md', '/etc/hosts', '.', 'missing.md'];
  // The two good names are one file once the link is followed, so a.md is told once.
  await report('PreToolUse', { input: { paths: ['a.md', `${home}/way-in/a.md`, ...outside] } });
  await vi.waitUntil(() => events.length > 0);
  // Subscribing again answers with what is still running, here the call that has begun and not
  // ended.
  expect(await ask('subscribe')).toMatchObject([{ providerId: 'claude', phase: 'started' }]);
  // Names no file; the call id leads to the claim, which still knows a.md.
  await report('PostToolUse', {});
  await vi.waitUntil(() => events.length > 1);
  expect(told()).toEqual([
    ['started', 'a.md'],
    ['completed', 'a.md'],
  ]);

  // Neither the folder nor the file exists. The lookup climbs to the garden, which does, and adds
  // the missing names again.
  await report('PreToolUse', { toolName: 'Write', input: { file_path: 'new/one.md' } });
  await vi.waitUntil(() => events.length > 0);
  // The call never reports its own end, so the end of the agent's session cancels it.
  await report('SessionEnd', {});
  await vi.waitUntil(() => events.length > 1);
  expect(told()).toEqual([
    ['started', 'new/one.md'],
    ['cancelled', 'new/one.md'],
  ]);
});

test('only who runs in the terminal is heard, and only as long as it is open', async () => {
  const { activity, open, told, events } = await setUp();
  const [agent, shell] = [await open('one', 'claude'), await open('two', 'shell')];
  expect((await open('three', 'codex')).variables).toEqual({}); // its hook is not registered
  const input = { path: 'a.md' };
  // The token belongs to the other terminal, so the frame is refused.
  await agent.report('PreToolUse', { input }, { token: shell.token });
  // This terminal was opened for claude and is not heard as codex.
  await agent.report('PreToolUse', { input }, { providerId: 'codex' });
  // The path is good, but a key of 70,000 characters makes the frame too long, and nothing of it
  // is used.
  await agent.report('PreToolUse', { input: { path: 'a.md', ['x'.repeat(70_000)]: 'b' } });
  // The terminal opened as a shell is heard as codex. This gives the first event, which shows that
  // the three reports before it gave none.
  await shell.report('PreToolUse', { input }, { providerId: 'codex' });
  await vi.waitUntil(() => events.length > 0);
  // Closing cancels the running call, the second event, and the token is of no use for the next
  // report.
  activity.close('two');
  await shell.report('PreToolUse', { input });
  // The other terminal is still open and gives the third event. Had the report before it been
  // taken, one more codex event would stand in the list.
  await agent.report('PreToolUse', { input, toolName: 'Edit' });
  await vi.waitUntil(() => events.length > 2);
  // Looked at before told is called, which takes the events out of the list.
  expect(events.map(({ providerId }) => providerId)).toEqual(['codex', 'codex', 'claude']);
  expect(told().map(([phase]) => phase)).toEqual(['started', 'cancelled', 'started']);
});
