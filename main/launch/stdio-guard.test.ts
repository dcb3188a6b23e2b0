import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { expect, test } from 'vitest';

test('a program whose reader has gone runs on', async () => {
  const module = new URL('stdio-guard.ts', import.meta.url).href;
  const program = `
    import { installBrokenStdioGuards } from ${JSON.stringify(module)};
    installBrokenStdioGuards();
    process.stdout.write('ready');
    process.once('message', async () => {
      for (let line = 0; line < 3; line += 1) {
        console.log(line);
        console.error(line);
        await new Promise((resolve) => setTimeout(resolve, 5));
      }
      process.exit(7);
    });`;
  const child = spawn(process.execPath, ['--input-type=module', '--eval', program], {
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
  });
  await once(child.stdout!, 'data');
  child.stdout!.destroy();
  child.stderr!.destroy();
  child.send('write');
  expect(await once(child, 'exit')).toEqual([7, null]);
});
