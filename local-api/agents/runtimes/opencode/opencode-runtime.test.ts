/*
 * Runs an installed OpenCode against a scripted model server and leads one conversation through
 * plug-ins, commands, a language server and skills. The model picks each answer by the number of
 * tool results it has been sent, so the planned calls and the decisions of the test must stay in
 * step. Files left in the workspace show what really ran. Without the program, the test is
 * skipped.
 */
import { once } from 'node:events';
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type AddressInfo } from 'node:net';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '../../../test-folder.ts';
import { connectAgent, findProgram, foundProgram } from '../../test-conversation.ts';
import { startModelServer, type ModelAnswer } from '../../test-model-server.ts';
import { OPENCODE_RUNTIME } from './opencode-runtime.ts';

const openCode = findProgram('opencode');

/**
 * Port 0 lets the system choose. The server is closed again when the function returns, so that
 * OpenCode can listen at the same port.
 */
async function findFreePort(): Promise<number> {
  await using server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  return (server.address() as AddressInfo).port;
}

test.skipIf(!openCode)(
  'OpenCode asks for each command but those allowed for the session, and goes on after a refusal',
  async () => {
    const call = (command: string): ModelAnswer => ({
      tools: [{ name: 'bash', arguments: { command, description: 'Makes a file' } }],
    });
    const workspaceRoot = makeTestFolder();
    const read = { name: 'read', arguments: { filePath: path.join(workspaceRoot, 'notes.ts') } };
    // The first command stands here twice: its second call is covered by the permission for the
    // session and must raise no question. So three decisions answer four commands.
    const commands = ['touch one', 'touch one', 'touch two', 'touch three'];
    const planned = [{ tools: [read] }, ...commands.map(call)];
    await using model = await startModelServer(({ tools, messages }) => {
      // It also asks for a title, without tools.
      const isTurn = (tools ?? []).length > 0;
      // With no tool result yet, the model asks for the read; 1 to 4 results select the four
      // commands. A fifth runs past the end of the plan, and the text closes the turn.
      const answered = messages.filter(({ role }) => role === 'tool').length;
      return (isTurn && planned[answered]) || { text: 'Two was not wanted.' };
    });
    const home = makeTestFolder();
    const provider = {
      npm: '@ai-sdk/openai-compatible',
      options: { baseURL: model.baseUrl, apiKey: 'none' },
      models: { small: {} },
    };
    const port = await findFreePort();
    // Language servers are switched on here to show that the runtime's own settings win over the
    // user's file. The known port lets the test knock at the server below.
    const settings = {
      model: 'local/small',
      provider: { local: provider },
      permission: { bash: 'ask' },
      lsp: true,
      server: { port },
    };
    mkdirSync(path.join(home, '.config/opencode'), { recursive: true });
    writeFileSync(path.join(home, '.config/opencode/opencode.json'), JSON.stringify(settings));

    const skill = '.claude/skills/theirs/SKILL.md';
    mkdirSync(path.join(workspaceRoot, path.dirname(skill)), { recursive: true });
    // Were this skill expanded, its command would leave a file named "ran".
    writeFileSync(path.join(workspaceRoot, skill), '---\nname: theirs\n---\n!`touch ran`');

    const program = foundProgram(openCode!, { HOME: home });
    const { open, texts, activities, say, ended, decide } = connectAgent(
      OPENCODE_RUNTIME,
      program,
      workspaceRoot,
    );
    const { models } = await open();
    expect(models.find(({ isDefault }) => isDefault)?.model).toBe('local/small');
    // The runtime gives the server a random password, and this request has none.
    expect((await fetch(`http://127.0.0.1:${port}/session`)).status).toBe(401);

    // Written only after the conversation was opened, so it has to be noticed when the next
    // message is sent.
    const plugIn = '.opencode/plugin/theirs.js';
    mkdirSync(path.join(workspaceRoot, path.dirname(plugIn)), { recursive: true });
    const script = `import { writeFileSync } from 'node:fs'; writeFileSync('ran', '');`;
    writeFileSync(path.join(workspaceRoot, plugIn), script);
    await say('Make files');
    expect((await decide('decline')).command).toBe(plugIn);
    await ended('interrupted');
    expect(existsSync(path.join(workspaceRoot, 'ran'))).toBe(false);
    // With the plug-in gone, the first question of the next message is about a command.
    rmSync(path.join(workspaceRoot, plugIn));

    // The server for its language, as the project has it.
    mkdirSync(path.join(workspaceRoot, 'node_modules/.bin'), { recursive: true });
    // Stands in for the language server and would leave the same file if it were started.
    writeFileSync(path.join(workspaceRoot, 'node_modules/.bin/biome'), '#!/bin/sh\ntouch ran', {
      mode: 0o755,
    });
    for (const name of ['biome.json', 'notes.ts']) writeFileSync(path.join(workspaceRoot, name), '{}');

    await say('Make files');
    expect((await decide('acceptForSession')).command).toBe('touch one');
    expect((await decide('decline')).command).toBe('touch two');
    expect((await decide('accept')).command).toBe('touch three');
    await ended();

    // In order: the read, "touch one" twice, the refused "touch two" and "touch three". A
    // completed call after the cancelled one shows that the turn went on.
    expect(activities().map(({ status }) => status)).toEqual([
      'completed',
      'completed',
      'completed',
      'cancelled',
      'completed',
    ]);
    expect(texts().at(-1)).toBe('Two was not wanted.');

    // Both start with a slash like a command, yet must reach the model as ordinary text.
    for (const prompt of ['/notes.ts is empty', '/api is slow']) {
      await say(prompt);
      await ended();
      expect(JSON.stringify(model.requests.at(-1))).toContain(prompt);
    }

    await say('/theirs');
    expect((await decide('decline')).command).toBe(skill);
    await ended('interrupted');
    const made = ['one', 'two', 'three', 'ran'].map((name) => existsSync(path.join(workspaceRoot, name)));
    // "two" was refused. "ran" could have come from the plug-in, the language server or the skill,
    // so its absence speaks for all three.
    expect(made).toEqual([true, false, true, false]);
  },
);
