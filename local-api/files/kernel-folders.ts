/** Where Linux shows its own state as files: without end, often slow to read, and never told when they change. */
export function isKernelFolder(folderPath: string): boolean {
  return process.platform === 'linux' && (folderPath === '/proc' || folderPath === '/sys');
}
