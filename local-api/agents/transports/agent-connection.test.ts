/*
 * Runs a real shell as the agent, which shuts its standard input at once and still writes three
 * records. Replying to them must fail without costing a later record.
 */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { makeTestFolder } from '../../test-folder.ts';
import { startAgentConnection } from './agent-connection.ts';
import { jsonRpcDialect } from './json-rpc-dialect.ts';

test('what an agent asks when it no longer listens stops nothing of what it says', async () => {
  const folder = makeTestFolder();
  const heard: unknown[] = [];
  const exit = Promise.withResolvers<unknown>();
  const ask = (id: number) => `echo '{"id":${id},"method":"ask"}'`;
  // The wait for "go" holds records 2 and 3 back until the connection knows that its input is
  // gone, so that replying to them throws.
  const script = ['exec 0<&-', ask(1), 'until [ -e go ]; do sleep 0.02; done', ask(2), ask(3)].join('\n');
  const connection = startAgentConnection({
    dialect: jsonRpcDialect('Test'),
    executablePath: '/bin/sh',
    args: ['-c', script],
    folder,
    environment: process.env,
    onRecord({ id }) {
      heard.push(id);
      connection.send({ id });
    },
    onExit: exit.resolve,
  });
  onTestFinished(() => connection.close('The test is over.'));
  await expect.poll(connection.isOpen).toBe(false);
  writeFileSync(path.join(folder, 'go'), '');
  // Nobody called close, so even this orderly exit counts as unexpected.
  expect(await exit.promise).toMatchObject({ expected: false });
  expect(heard).toEqual([1, 2, 3]);
});
