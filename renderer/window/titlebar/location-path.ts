/** Where the user is: the open document's path, or that of the project. */
export function resolveLocationBarPath({
  activePath,
  workspacePath,
}: {
  readonly activePath: string | null;
  readonly workspacePath: string;
}): string {
  const root = withoutTrailingSeparators(workspacePath);
  if (activePath === null) return root;
  const active = withoutTrailingSeparators(activePath);
  const lower = active.toLocaleLowerCase();
  const lowerRoot = root.toLocaleLowerCase();
  if (lower === lowerRoot || lower.startsWith(`${lowerRoot}/`) || lower.startsWith(`${lowerRoot}\\`)) {
    return active;
  }
  if (!isSafeRelativePath(active)) return root;
  return `${root}${root.includes('\\') && !root.includes('/') ? '\\' : '/'}${active}`;
}

/** The typed path relative to the project; null for the project itself, undefined for a place outside it. */
export function parseLocationBarInput(input: string, workspacePath: string): string | null | undefined {
  const typed = toForwardSlashes(withoutTrailingSeparators(input.trim()));
  const root = toForwardSlashes(withoutTrailingSeparators(workspacePath));
  if (typed === '' || typed === root) return null;
  const relative = typed.startsWith(`${root}/`) ? typed.slice(root.length + 1) : typed;
  return isSafeRelativePath(relative) ? relative : undefined;
}

function isSafeRelativePath(path: string): boolean {
  const forward = toForwardSlashes(path);
  return forward !== '' && !/^(?:\/|[A-Za-z]:\/)/.test(forward) && !forward.split('/').includes('..');
}

function withoutTrailingSeparators(path: string): string {
  return path.replace(/[/\\]+$/, '') || path;
}

function toForwardSlashes(path: string): string {
  return path.replaceAll('\\', '/');
}
