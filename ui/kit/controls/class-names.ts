export type ClassNamePart = string | false | null | undefined;

/** Ignores false, null and undefined: `joinClassNames('a', isWide && 'wide', className)`. */
export function joinClassNames(...parts: readonly ClassNamePart[]): string {
  return parts.filter(Boolean).join(' ');
}
