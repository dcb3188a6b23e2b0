/** Where the navigation of the sidebar lies. */
export const SIDEBAR_NAVIGATION_LAYOUTS = Object.freeze({
  'bottom-horizontal': Object.freeze({ placement: 'bottom', orientation: 'horizontal' }),
});
export type SidebarNavigationLayoutId = keyof typeof SIDEBAR_NAVIGATION_LAYOUTS;

export function parseSidebarNavigationLayout(value: unknown): SidebarNavigationLayoutId {
  // Object.hasOwn keeps inherited names out: 'toString' is a string, yet it gives
  // 'bottom-horizontal', just as null or a number does.
  return typeof value === 'string' && Object.hasOwn(SIDEBAR_NAVIGATION_LAYOUTS, value)
    ? (value as SidebarNavigationLayoutId)
    : 'bottom-horizontal';
}
