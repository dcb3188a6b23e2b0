/** How much of what can be undone is kept for each document. Sizes are estimated: two bytes per character. */
export const DOCUMENT_HISTORY_POLICY = Object.freeze({
  version: 1,
  maxEntries: 200,
  maxBytes: 8 * 1024 * 1024,
});
