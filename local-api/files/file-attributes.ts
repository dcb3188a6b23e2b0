import type { FileHandle } from 'node:fs/promises';
import { loadSystemCalls } from './system-calls.ts';

/** Answers a length, or less than 0 when it fails. A buffer that it is given must be kept until then. */
type SystemCall = (...given: readonly (number | string | Buffer)[]) => Promise<number>;

/** Tags, comments and the like, and the list of who may do what. All others are the system's own. */
const COPIED = /^(user\.|system\.posix_acl_)/;
/** Linux allows no more, neither for a value nor for all names. */
const MAX_BYTES = 64 * 1024;

let systemCalls: Promise<Record<'list' | 'get' | 'set' | 'remove', SystemCall> | null> | undefined;

/**
 * Gives a file or a folder what people and programs have attached to another one, as far as its disk takes that. Without
 * the list of who may use a file, its permissions would let in the whole group instead. Both must stay open meanwhile.
 */
export async function copyAttributes(from: FileHandle, to: FileHandle): Promise<void> {
  const calls = await (systemCalls ??= declareCalls());
  if (!calls) return;
  const buffer = Buffer.allocUnsafeSlow(MAX_BYTES);
  const listed = await calls.list(from.fd, buffer, MAX_BYTES);
  const names = buffer.toString('utf8', 0, Math.max(0, listed)).split('\0');
  for (const name of names.filter((each) => COPIED.test(each))) {
    const length = await calls.get(from.fd, name, buffer, MAX_BYTES);
    if (length >= 0) await calls.set(to.fd, name, buffer, length, 0);
  }
}

/** For a file that takes the place of another one: the list that some folders give each new file is not for it. */
export async function takeAttributes(file: FileHandle, replaced: FileHandle): Promise<void> {
  const calls = await (systemCalls ??= declareCalls());
  await calls?.remove(file.fd, 'system.posix_acl_access');
  await copyAttributes(replaced, file);
}

function declareCalls() {
  return loadSystemCalls((library) => {
    const declare = (definition: string): SystemCall => {
      const call = library.func(definition);
      return (...given) =>
        new Promise((resolve) => {
          call.async(...given, (error: unknown, length: number) => resolve(error ? -1 : length));
        });
    };
    return {
      list: declare('long flistxattr(int file, void *names, size_t size)'),
      get: declare('long fgetxattr(int file, str name, void *value, size_t size)'),
      set: declare('int fsetxattr(int file, str name, void *value, size_t size, int flags)'),
      remove: declare('int fremovexattr(int file, str name)'),
    };
  });
}
