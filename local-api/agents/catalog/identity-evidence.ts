/*
 * Tells whether a file with a common name is the agent in question, by its path, by the package
 * around it, or by its first bytes. The checks go from the cheapest to the one that opens the file
 * itself, and the first match ends them.
 */
import { open, readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import { parseFields } from '#shared/fields.ts';
import type { IdentityEvidence } from './agent-installations.ts';

const MAX_MARKER_BYTES = 16 * 1024;
const MAX_PACKAGE_BYTES = 128 * 1024;
const MAX_PARENTS = 6;

/** Whether a file is the agent that its name suggests. It is read, never run. */
export async function showsIdentity(evidence: IdentityEvidence, canonicalPath: string): Promise<boolean> {
  // Fragments are compared with forward slashes and in lower case, so they must be written that
  // way to match. The same case rule holds for package names and markers.
  const plainPath = canonicalPath.replaceAll('\\', '/').toLowerCase();
  if (evidence.pathFragments.some((fragment) => plainPath.includes(fragment))) return true;
  if (await belongsToPackage(evidence.packageNames, canonicalPath)) return true;
  const beginning = (await readBeginning(canonicalPath)).toLowerCase();
  return evidence.fileMarkers.some((marker) => beginning.includes(marker));
}

async function belongsToPackage(names: readonly string[], file: string): Promise<boolean> {
  let folder = path.dirname(file);
  for (let depth = 0; depth < MAX_PARENTS && names.length > 0; depth += 1) {
    // A missing or broken package file counts as no name. Otherwise the first folder without one
    // would end the climb.
    const name = await readPackageName(path.join(folder, 'package.json')).catch(() => null);
    if (typeof name === 'string' && names.includes(name.toLowerCase())) return true;
    // At the root the parent is the root itself, so the depth limit is what ends the loop.
    folder = path.dirname(folder);
  }
  return false;
}

async function readPackageName(file: string): Promise<unknown> {
  const status = await stat(file);
  if (!status.isFile() || status.size > MAX_PACKAGE_BYTES) return null;
  return parseFields(await readFile(file, 'utf8'))?.['name'];
}

async function readBeginning(file: string): Promise<string> {
  const handle = await open(file);
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(MAX_MARKER_BYTES), 0, MAX_MARKER_BYTES, 0);
    return buffer.toString('utf8', 0, bytesRead);
  } finally {
    await handle.close();
  }
}
