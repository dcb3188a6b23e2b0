/*
 * Measures a first search for installed agents against the bare start of the user's shell. A
 * temporary home gets thirty folders on its PATH, one executable and a slow start-up file. Each
 * round times the shell alone and then a full discovery, and the medians of both are compared.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { createLocalAgentExecutableResolver } from '../local-api/agents/catalog/executable-resolver.ts';
import { createExecutableDiscoveryPort } from '../local-api/programs/executable-discovery.ts';
import { createInstallationScanner } from '../main/agents/installed/installation-scanner.ts';
import { median, type Figure } from './parts/figure.ts';

const FOLDERS = 30;
const ROUNDS = 15;
const MOST = 1.2;

/** What the launcher waits for when it is opened for the first time: which agents are there. */
export async function measure(): Promise<Figure> {
  const home = mkdtempSync(path.join(tmpdir(), 'marrovek-bench-'));
  const folders = Array.from({ length: FOLDERS }, (_, index) => path.join(home, `bin-${index}`));
  for (const folder of folders) mkdirSync(folder);
  // The program lies in the last folder of the PATH, so a search in order has to pass the other 29
  // first.
  writeFileSync(path.join(folders.at(-1)!, 'codex'), '', { mode: 0o755 });
  // The start-up files of a developer take longer than an empty shell.
  writeFileSync(path.join(home, '.bash_profile'), `export PATH="${folders.join(':')}:$PATH"\nsleep 0.2\n`);
  Object.assign(process.env, { HOME: home, SHELL: '/bin/bash' });

  const scans: number[] = [];
  const shells: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const started = performance.now();
    // An interactive login shell reads .bash_profile, so its sleep of 0.2 seconds is part of the
    // limit too.
    spawnSync('/bin/bash', ['-ilc', 'true']);
    shells.push(performance.now() - started);

    const asked = performance.now();
    // Port and scanner are made anew in each round, so neither object can bring results from the
    // round before.
    const port = createExecutableDiscoveryPort({ homedir: home });
    const scanner = createInstallationScanner(createLocalAgentExecutableResolver(port), 'linux', () => {});
    const { results } = await scanner.discover(false);
    scans.push(performance.now() - asked);
    // A search that fails early would otherwise pass for a fast one.
    if (results[0]?.status !== 'found') throw new Error('The agent was not found.');
  }
  rmSync(home, { recursive: true });
  const [value, limit] = [median(scans), median(shells)];
  return {
    name: `Looking for agents in ${FOLDERS} folders`,
    unit: 'ms',
    value,
    limit: { value: limit, of: 'the user’s shell alone' },
    wanted: { text: `at most ${MOST} times`, reached: value <= MOST * limit },
  };
}
