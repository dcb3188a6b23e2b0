import { randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync, realpathSync, rmdirSync } from 'node:fs';
import path from 'node:path';
import { isAlive } from '#local-api/programs/is-alive.ts';

/** A running application reads the built page until its last window closes; a build replaces it. */
export type RendererOutputMode = 'preview' | 'build';

const CLAIM = /^(preview|build)-(\d+)-[0-9a-f-]+$/;

/**
 * Claims the page's build output: for any number of running applications, or for one build alone. A claim is an
 * empty folder beside the output, because making one is a single step: no crash can leave half a claim behind.
 */
export async function acquireRendererOutputLease(options: {
  outputDirectory: string;
  mode: RendererOutputMode;
}): Promise<() => void> {
  const { mode } = options;
  const output = canonicalOutput(path.resolve(options.outputDirectory));
  const claims = path.join(path.dirname(output), `.${path.basename(output)}.marrovek-leases`);
  const ownName = `${mode}-${process.pid}-${randomUUID()}`;
  const ownClaim = path.join(claims, ownName);
  mkdirSync(claims, { recursive: true });
  mkdirSync(ownClaim);
  try {
    // The own claim is there already, so of two that come at once at least one sees the other.
    for (const name of readdirSync(claims)) if (name !== ownName) assertCompatible(name);
  } catch (error) {
    removeClaim(ownClaim);
    throw error;
  }
  process.once('exit', release);
  return release;

  function release(): void {
    process.off('exit', release);
    removeClaim(ownClaim);
  }

  function assertCompatible(name: string): void {
    const [, otherMode, pid] = CLAIM.exec(name) ?? [];
    if (pid === undefined) throw new Error(`Unrecognized renderer output lease: ${name}`);
    if (!isAlive(Number(pid))) removeClaim(path.join(claims, name));
    else if (mode === 'build' || otherMode === 'build') {
      throw Object.assign(inUse(mode, output, pid), { code: 'RENDERER_OUTPUT_IN_USE', usedBy: otherMode });
    }
  }
}

function canonicalOutput(output: string): string {
  const parent = path.dirname(output);
  mkdirSync(parent, { recursive: true });
  try {
    return realpathSync(output);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    return path.join(realpathSync(parent), path.basename(output));
  }
}

function inUse(mode: RendererOutputMode, output: string, pid: string): Error {
  const message =
    mode === 'build'
      ? `Cannot replace renderer output at ${output}: MarroVek preview or another build is using it (PID ${pid}). ` +
        'Close the preview normally, or build in a separate worktree/output directory, then try again.'
      : `Cannot open MarroVek while its renderer output is being built (PID ${pid}). ` +
        'Wait for the build to finish, then start MarroVek again.';
  return new Error(message);
}

function removeClaim(claim: string): void {
  try {
    rmdirSync(claim);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
}
