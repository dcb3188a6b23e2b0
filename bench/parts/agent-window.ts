import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Locator } from 'playwright';
import { installPi, setUpPi } from '../../local-api/agents/test-pi.ts';
import { openProjectWindow } from './project-window.ts';

/** The application with the real Pi, whose model answers as told, and the list of agents on the screen. */
export async function openAgentWindow(answer: Parameters<typeof setUpPi>[1]) {
  const home = realpathSync(mkdtempSync(path.join(tmpdir(), 'marrovek-bench-')));
  const { program: pi, server } = await setUpPi(home, answer);
  const program = installPi(pi);
  const window = await openProjectWindow({ 'notes.txt': '' }, { HOME: home, SHELL: '/bin/bash' });
  const { page } = window;
  await page.getByRole('button', { name: 'Agents and terminals' }).click();
  const agent = page.getByRole('region', { name: 'Talk to an agent' }).getByRole('button', { name: 'Pi' });
  await agent.waitFor();
  return {
    page,
    agent,
    /** The agent's own, and the variables that it needs. */
    program,
    environment: pi.environment,
    talk: () => talkTo(agent),
    async end(): Promise<void> {
      await window.end();
      await server[Symbol.asyncDispose]();
      rmSync(home, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

/** Begins a conversation; milliseconds until the agent is ready. */
export function talkTo(agent: Locator): Promise<number> {
  return agent.evaluate(async (button: HTMLButtonElement) => {
    const isReady = () => document.querySelector('.agent-option') !== null;
    const start = performance.now();
    button.click();
    await new Promise<void>((resolve) => {
      const observer = new MutationObserver(() => isReady() && resolve());
      observer.observe(document.body, { subtree: true, childList: true });
    });
    return performance.now() - start;
  });
}
