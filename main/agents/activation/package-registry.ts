import type { ExecutableDiscoveryPort } from '#local-api/programs/executable-discovery.ts';
import { runProgram } from '#local-api/programs/run-program.ts';

const LIMITS = { timeoutMs: 20_000, maxOutputBytes: 64 * 1024, mercyMs: 0 };

const PUBLIC_REGISTRY = 'https://registry.npmjs.org/';

/**
 * Where the user's npm gets its packages, which is often a company's own place; the public one when npm has none that is
 * safe to ask. The home folder has the user's settings, and none of a project.
 */
export async function findPackageRegistry(
  { homedir, captureEnvironment }: Pick<ExecutableDiscoveryPort, 'homedir' | 'captureEnvironment'>,
  signal: AbortSignal,
): Promise<string> {
  const { environment } = await captureEnvironment();
  const options = { ...LIMITS, folder: homedir, environment };
  const answer = await runProgram('npm', ['config', 'get', 'registry'], options, signal).catch(() => null);
  signal.throwIfAborted();
  const registry = answer?.code === 0 ? URL.parse(answer.stdout.trim()) : null;
  if (registry?.protocol !== 'https:' || registry.username + registry.password !== '') return PUBLIC_REGISTRY;
  return registry.href.endsWith('/') ? registry.href : `${registry.href}/`;
}
