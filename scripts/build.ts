import { rmSync, writeFileSync } from 'node:fs';
import { setTimeout } from 'node:timers/promises';
import { build as buildPage } from 'vite';
import { acquireRendererOutputLease, type RendererOutputMode } from '../main/launch/renderer-output-lease.ts';
import { buildNode } from './build-node.mjs';
import { BUILD_RECORD, buildIsCurrent, describeSources } from './sources.mjs';

/** A build takes seconds, or minutes on a busy computer; another one that takes longer than this needs a look. */
const OTHER_BUILD_MS = 10 * 60_000;

try {
  const release = await claimOutput();
  if (!buildIsCurrent()) await build();
  release();
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exitCode = 1;
}

/** The page goes to dist/, everything else to out/. */
async function build(): Promise<void> {
  const start = performance.now();
  process.env['NODE_ENV'] = 'production'; // the tests, which build too, have one of their own
  const sources = describeSources(); // first: what changes while they are read counts as changed
  rmSync('out', { recursive: true, force: true });
  await Promise.all([buildPage({ logLevel: 'warn' }), buildNode()]);
  writeFileSync(BUILD_RECORD, sources);
  console.log(`Built in ${((performance.now() - start) / 1000).toFixed(1)} s.`);
}

/** A running application keeps its build, and makes this fail. Another build is waited for: it may be all we need. */
async function claimOutput(): Promise<() => void> {
  const start = Date.now();
  for (let isTold = false; ; await setTimeout(100)) {
    try {
      return await acquireRendererOutputLease({ outputDirectory: 'dist', mode: 'build' });
    } catch (error) {
      const { code, message, usedBy } = error as NodeJS.ErrnoException & { usedBy?: RendererOutputMode };
      if (code !== 'RENDERER_OUTPUT_IN_USE') {
        throw new Error(`The sources can’t be built here: ${message}`, { cause: error });
      }
      if (usedBy === 'preview') {
        if (buildIsCurrent()) return () => {}; // what runs has been built just now
        const advice = 'Close it and start it again to see what has changed in the sources.';
        throw new Error(`MarroVek runs already, as it was built before. ${advice}`, { cause: error });
      }
      if (Date.now() - start > OTHER_BUILD_MS) throw error;
      if (!isTold) console.log('Waiting for another build.');
      isTold = true;
    }
  }
}
