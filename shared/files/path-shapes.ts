/**
 * Whether the text begins like a resource identity, "://" damaged or not, or like a drive path such as "C:/notes". Such a
 * text is never taken for a path inside a folder, as "Ideas:/a.md" is: folders may have such names.
 */
export function looksLikeResourceUri(value: string): boolean {
  return /^\s*(?:[a-z][a-z0-9+.-]*:\/\/|(?:marrovek-[a-z]+|[a-z]):[/\\])/i.test(value);
}

/** Whether the text is a path of the machine, of any platform: "/etc", "C:\notes", "\\server\share". */
export function isRootedFilesystemPath(value: string): boolean {
  return /^(?:[a-z]:)?[/\\]/i.test(value);
}
