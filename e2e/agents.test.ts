import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { preparePi } from '#local-api/agents/test-pi.ts';
import { startApplication } from './application.ts';

test(
  'somebody talks with an agent, reloads the page, closes the tab, and goes on',
  { timeout: 90_000 },
  async () => {
    const { readiness, workspaceRoot } = await preparePi((_, index) => ({
      text: `**Answer** ${index + 1}.`,
    }));
    const home = readiness.environment['HOME']!;
    const program = path.join(home, 'pi-coding-agent/pi');
    mkdirSync(path.dirname(program));
    const command = [readiness.executablePath, ...readiness.argsPrefix!].map((word) => `'${word}'`).join(' ');
    writeFileSync(program, `#!/bin/sh\nPI_OFFLINE=1 exec ${command} "$@"\n`);
    chmodSync(program, 0o755);
    writeFileSync(path.join(home, '.bash_profile'), `export PATH="${path.dirname(program)}:$PATH"\n`);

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
