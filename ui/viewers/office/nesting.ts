/** As deep as the browser's own reader of pages goes. Some thousands would crash the window as soon as it lays them out. */
const MOST_LEVELS = 512;

export function isNestedTooDeeply(root: ParentNode): boolean {
  return root.querySelector(`*${'>*'.repeat(MOST_LEVELS)}`) !== null;
}
