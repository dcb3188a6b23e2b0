/** Message sources by full message id. */
export type LocaleCatalog = Readonly<Record<string, string>>;

/** The messages of each namespace by their keys. */
export type CatalogNamespaceMap = Readonly<Record<string, Readonly<Record<string, string>>>>;

/**
 * Makes one catalog of a language's files. Each is named by its namespace, or by a path that ends in it:
 * the key "action.close" of "…/common.json" becomes "common.action.close".
 */
export function mergeCatalogNamespaces(namespaces: CatalogNamespaceMap): LocaleCatalog {
  const catalog: Record<string, string> = Object.create(null); // so that "constructor" is no message
  for (const [file, messages] of Object.entries(namespaces)) {
    const namespace = file.replace(/^.*\/|\.json$/g, '');
    for (const [key, message] of Object.entries(messages)) {
      const id = `${namespace}.${key}`;
      if (id in catalog) throw new Error(`Duplicate localization message: ${id}`);
      if (message === '') throw new Error(`Localization message ${id} must be a non-empty string.`);
      catalog[id] = message;
    }
  }
  return Object.freeze(catalog);
}
