import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { installPi, installPrograms, preparePi } from '#local-api/agents/test-pi.ts';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';

/** The application in this project, with the list of agents. */
export async function openLauncher(home: string, project: string, folder = makeTestFolder()) {
  const application = await startApplication({
    folder,
    arguments: [project],
    environment: { HOME: home, SHELL: '/bin/bash' },
  });
  const window = await application.window();
  await window.getByRole('button', { name: 'Agents and terminals' }).click();
  return { application, window, launcher: window.getByRole('region', { name: 'Talk to an agent' }) };
}

/** The same, with an open conversation. */
export async function talkTo(agent: string, home: string, project: string, folder = makeTestFolder()) {
  const opened = await openLauncher(home, project, folder);
  await opened.launcher.getByRole('button', { name: agent }).click();
  const field = opened.window.getByRole('textbox', { name: /^Message/ });
  const conversation = opened.window.getByRole('log', { name: 'Conversation' });
  return { ...opened, field, conversation };
}

/** The application with the real Pi, whose model answers as told, and an open conversation with it. */
export async function talkToPi(
  answer: Parameters<typeof preparePi>[0],
  files: Readonly<Record<string, string>> = {},
) {
  const { program, workspaceRoot, requests } = await preparePi(answer);
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(path.join(workspaceRoot, path.dirname(name)), { recursive: true });
    writeFileSync(path.join(workspaceRoot, name), text);
  }
  installPi(program);
  return { ...(await talkTo('Pi', program.environment['HOME']!, workspaceRoot)), workspaceRoot, requests };
}

/** An agent that does what its prompt says, in the place of OpenCode. */
export function installOpenCode(home: string, variables = ''): void {
  const agent = fileURLToPath(
    new URL('../local-api/agents/protocols/acp/test-protocol-agent.ts', import.meta.url),
  );
  installPrograms(home, {
    opencode: `if [ "$1" = --version ]; then echo 1.19.5; else ${variables} exec '${process.execPath}' '${agent}'; fi`,
  });
}
