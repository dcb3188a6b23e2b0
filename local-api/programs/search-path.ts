import path from 'node:path';
import type { Environment } from './process-invocation.ts';

/**
 * Many people have "./node_modules/.bin" on their search path. It leads into the folder in which a program starts, and
 * that may come from somebody else: what runs there unasked, and finds its own helpers, gets only the other places.
 */
export function withFixedSearchPath(environment: Environment): Environment {
  const folders = environment['PATH']?.split(path.delimiter);
  if (!folders || folders.every(path.isAbsolute)) return environment;
  return { ...environment, PATH: folders.filter(path.isAbsolute).join(path.delimiter) };
}
