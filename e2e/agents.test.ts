import { chmodSync, mkdirSync, realpathSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { preparePi } from '#local-api/agents/test-pi.ts';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';

/** A home folder in which the user's shell finds these programs. */
function installPrograms(home: string, programs: Readonly<Record<string, string>>): void {
  const folder = path.join(home, 'pi-coding-agent');
  mkdirSync(folder);
  for (const [name, script] of Object.entries(programs)) {
    writeFileSync(path.join(folder, name), `#!/bin/sh\n${script}\n`);
    chmodSync(path.join(folder, name), 0o755);
  }
  writeFileSync(path.join(home, '.bash_profile'), `export PATH="${folder}:$PATH"\n`);
}

test(
  'somebody talks with an agent, reloads the page, closes the tab, and goes on',
  { timeout: 90_000 },
  async () => {
    const { readiness, workspaceRoot } = await preparePi((_, index) => ({
      text: `**Answer** ${index + 1}.`,
    }));
    const home = readiness.environment['HOME']!;
    const command = [readiness.executablePath, ...readiness.argsPrefix!].map((word) => `'${word}'`).join(' ');
    installPrograms(home, { pi: `PI_OFFLINE=1 exec ${command} "$@"` });

    const application = await startApplication({
      arguments: [workspaceRoot],
      environment: { HOME: home, SHELL: '/bin/bash' },
    });
    const window = await application.window();
    await window.getByRole('button', { name: 'Terminal', exact: true }).click();
    const launcher = window.getByRole('region', { name: 'Talk to an agent' });
    await launcher.getByRole('button', { name: 'Pi' }).click();
    const field = window.getByRole('textbox', { name: /^Message/ });
    await field.fill('Hello');
    await window.keyboard.press('Enter');
    const conversation = window.getByRole('log', { name: 'Conversation' });
    await conversation.getByText('Answer 1.').waitFor();

    await window.evaluate(() => location.reload());
    await conversation.getByText('Answer 1.').waitFor();
    await field.fill('Once more');
    await window.keyboard.press('Enter');
    await conversation.getByText('Answer 2.').waitFor();
    expect(await conversation.getByText('Answer 1.').count()).toBe(1);

    await window.getByRole('button', { name: 'Close Hello' }).click();
    await launcher.getByRole('button', { name: 'Past conversations' }).click();
    await window.getByRole('button', { name: /^Hello/ }).click();
    await conversation.getByText('Answer 2.').waitFor();
    await field.fill('And again');
    await window.keyboard.press('Enter');
    await conversation.getByText('Answer 3.').waitFor();
    expect(await conversation.getByText('Answer 1.').count()).toBe(1);
  },
);

test(
  'an agent does only what it was allowed, and what it has kept itself can be opened',
  { timeout: 90_000 },
  async () => {
    const home = makeTestFolder();
    const project = realpathSync(makeTestFolder());
    const agent = fileURLToPath(
      new URL('../local-api/agents/protocols/acp/test-protocol-agent.ts', import.meta.url),
    );
    installPrograms(home, {
      opencode: `if [ "$1" = --version ]; then echo 1.19.5; else exec '${process.execPath}' '${agent}'; fi`,
    });
    const updates = [
      { sessionUpdate: 'user_message_chunk', content: { type: 'text', text: 'From a terminal' } },
      { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: 'Said there.' } },
    ];
    writeFileSync(
      path.join(home, 'conversations.json'),
      JSON.stringify({ older: { cwd: project, updates } }),
    );
    const application = await startApplication({
      arguments: [project],
      environment: { HOME: home, SHELL: '/bin/bash' },
    });
    const window = await application.window();
    await window.getByRole('button', { name: 'Terminal', exact: true }).click();
    const launcher = window.getByRole('region', { name: 'Talk to an agent' });
    await launcher.getByRole('button', { name: 'OpenCode' }).click();
    const field = window.getByRole('textbox', { name: /^Message/ });
    const conversation = window.getByRole('log', { name: 'Conversation' });
    for (const [answer, status] of [
      ['Deny', 'failed'],
      ['Allow once', 'completed'],
    ] as const) {
      await field.fill('run rm -rf build');
      await window.keyboard.press('Enter');
      await window.getByRole('button', { name: answer }).click();
      await conversation.locator(`[data-status="${status}"]`).waitFor();
    }

    await window.getByRole('button', { name: /^Close run rm/ }).click();
    await launcher.getByRole('button', { name: 'Past conversations' }).click();
    await window.getByRole('button', { name: 'Look', exact: true }).click();
    await window.getByRole('button', { name: /^OpenCode session/ }).click();
    await conversation.getByText('Said there.').waitFor();
  },
);
