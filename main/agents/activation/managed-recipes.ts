import type { PublishedFile } from '#local-api/downloads/download-file.ts';
import type { LocalAgentInstallationId } from '#shared/agents/installed/installation-ids.ts';

/** One version of an agent that the application can install, as its maker publishes it. */
export interface ManagedRecipe {
  readonly version: string;
  /** The name under which the agent is found and started. */
  readonly entry: string;
  /** Its program in the unpacked archive. */
  readonly binary: string;
  /** The address of a package is a path, which begins at the place where npm gets them. */
  readonly artifact: PublishedFile;
}

const CODEX_VERSION = '0.155.1';
const CODEX_BUILDS = {
  arm64: {
    target: 'aarch64-apple-darwin',
    digest: 'cYxzGcRRoBrncyHlR8ed4yXwcoVJZC1pipGULSyJkGFKXJw/Uu57BklvzayuAptjJIipamnOk32CfUkk1F0bLw==',
  },
  x64: {
    target: 'x86_64-apple-darwin',
    digest: 'FDpc+PdELYlyDnhd76Ckm6jNLF+1n3x34Ygd4QLQger810Vkxx/InQ5LY5jwkecJYKcbvyhMmuxTspaj1dLZrA==',
  },
};

const CURSOR_VERSION = '2026.09.18-9a7762b';
const CURSOR_DIGESTS = {
  arm64: 'Tme5rIDMSlbgqRs7Q3iU4LpInvfsN/Eg2AhNK/0CCV0=',
  x64: '9CmK9xFKV84xfdwTpJwnPhETsCfj5regdpuO81ZeaJc=',
};

/** Null for what only its maker's guide can install there. */
export function findManagedRecipe(
  setupId: LocalAgentInstallationId,
  platform: string,
  architecture: string,
): ManagedRecipe | null {
  if (platform !== 'darwin' || (architecture !== 'arm64' && architecture !== 'x64')) return null;
  if (setupId === 'cursor') {
    const url = `https://downloads.cursor.com/lab/${CURSOR_VERSION}/darwin/${architecture}/agent-cli-package.tar.gz`;
    const artifact = { url, algorithm: 'sha256', digest: CURSOR_DIGESTS[architecture] } as const;
    return { version: CURSOR_VERSION, entry: 'cursor-agent', binary: 'cursor-agent', artifact };
  }
  if (setupId !== 'codex') return null;
  const { target, digest } = CODEX_BUILDS[architecture];
  const url = `@openai/codex/-/codex-${CODEX_VERSION}-darwin-${architecture}.tgz`;
  const artifact = { url, algorithm: 'sha512', digest } as const;
  return { version: CODEX_VERSION, entry: 'codex', binary: `vendor/${target}/bin/codex`, artifact };
}
