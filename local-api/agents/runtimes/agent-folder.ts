import { homedir } from 'node:os';
import { resolve } from 'node:path';
import type { Environment } from '../../programs/process-invocation.ts';

/** Where an agent keeps what is its own: the folder that one of these variables names, or else this one of the user's. */
export function agentFolder(environment: Environment, variables: readonly string[], usual: string): string {
  const named = variables.map((name) => environment[name]).find(Boolean) ?? usual;
  return resolve(environment['HOME'] || homedir(), named.replace(/^~\//u, ''));
}
