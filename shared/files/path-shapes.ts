/**
 * Whether the text begins like a resource identity, "://" damaged or not. Such a text is never taken for a path inside
 * a folder. A drive path such as "C:/notes" has the same shape.
 */
export function looksLikeResourceUri(value: string): boolean {
  return /^\s*[a-z][a-z0-9+.-]*:[/\\]/i.test(value);
}

/** Whether the text is a path of the machine, of any platform: "/etc", "C:\notes", "\\server\share". */
export function isRootedFilesystemPath(value: string): boolean {
  return /^(?:[a-z]:)?[/\\]/i.test(value);
}
