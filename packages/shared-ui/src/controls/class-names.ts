export type ClassNamePart = string | false | null | undefined;

/** What is left out of a condition leaves no trace: `joinClassNames('a', wide && 'wide', className)`. */
export function joinClassNames(...parts: readonly ClassNamePart[]): string {
  return parts.filter(Boolean).join(' ');
}
