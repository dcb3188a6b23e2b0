/** For `catch`: null stands for an entry that is not there; any other failure goes on. */
export function allowMissing(error: NodeJS.ErrnoException): null {
  if (error.code === 'ENOENT') return null;
  throw error;
}
