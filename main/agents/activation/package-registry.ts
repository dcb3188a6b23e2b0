import type { ExecutableDiscoveryPort } from '#local-api/programs/executable-discovery.ts';
import { runProgram } from '#local-api/programs/run-program.ts';
import { ActivationError } from './activation-error.ts';

const LIMITS = { timeoutMs: 20_000, maxOutputBytes: 64 * 1024, mercyMs: 0 };

const PUBLIC_REGISTRY = 'https://registry.npmjs.org/';

type Npm = Pick<ExecutableDiscoveryPort, 'homedir' | 'captureEnvironment'>;

/** A company's own place may lack a package, or want a password. Then the public one has it. */
export async function installFromRegistry(
  npm: Npm,
  signal: AbortSignal,
  install: (registry: string) => Promise<void>,
): Promise<void> {
  const registry = await findPackageRegistry(npm, signal);
  try {
    await install(registry);
  } catch (error) {
    const isLacking = error instanceof ActivationError && ['download', 'integrity'].includes(error.code);
    if (!isLacking || registry === PUBLIC_REGISTRY) throw error;
    await install(PUBLIC_REGISTRY);
  }
}

/**
 * Where the user's npm gets its packages, which is often a company's own place; the public one when npm has none that is
 * safe to ask. The home folder has the user's settings, and none of a project.
 */
async function findPackageRegistry(
  { homedir, captureEnvironment }: Npm,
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
