/*
 * Times how long a new conversation takes in the application and, right after it, how long the
 * agent's program needs to start and answer two requests by itself. Both happen in every round,
 * and their medians are compared.
 */
import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { openAgentWindow } from './parts/agent-window.ts';
import { median, type Figure } from './parts/figure.ts';

const ROUNDS = 7;
const MOST = 1.3;

/** From the choice of an agent until it can be spoken to. */
export async function measure(): Promise<Figure> {
  const { page, agent, program, environment, talk, end } = await openAgentWindow(() => ({ text: 'Yes.' }));
  try {
    const ours: number[] = [];
    const bare: number[] = [];
    // Eight rounds, of which seven count.
    for (let round = 0; round <= ROUNDS; round += 1) {
      // Closing the conversation below has to bring this button back before the next round can
      // begin.
      await agent.waitFor();
      const time = await talk();
      await page.getByRole('button', { name: 'Close Pi' }).click();
      const started = performance.now();
      await shakeHands(program, environment);
      if (round === 0) continue; // it reads its own files for the first time
      ours.push(time);
      bare.push(performance.now() - started);
    }
    const [value, limit] = [median(ours), median(bare)];
    return {
      name: 'A new conversation until the agent is ready',
      unit: 'ms',
      value,
      limit: { value: limit, of: 'the bare start and handshake of the agent’s program' },
      wanted: { text: `at most ${MOST} times`, reached: value <= MOST * limit },
    };
  } finally {
    await end();
  }
}

/**
 * Writes each request as one line of JSON, then reads until a line names the second one. The
 * program would wait for more after that, so it is killed.
 */
async function shakeHands(program: string, environment: NodeJS.ProcessEnv): Promise<void> {
  const agent = spawn(program, ['--mode', 'rpc'], { env: environment });
  for (const type of ['get_state', 'get_available_models']) {
    agent.stdin.write(`${JSON.stringify({ id: type, type })}\n`);
  }
  for await (const line of createInterface(agent.stdout)) if (line.includes('get_available_models')) break;
  agent.kill();
}
