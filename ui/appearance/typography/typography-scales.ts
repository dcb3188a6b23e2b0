/**
 * Names the scales and holds the pixel sizes of the two that set any. Type and check both come
 * from the array, so a name added there is known to both. The table maps each custom property to a
 * pair, small before large; resolve-typography.ts walks its entries, picks one side of each pair
 * and adds the unit, which is why the numbers stand bare. A property that is not in the table is
 * not set by a change of scale.
 */
export const TYPOGRAPHY_SCALES = ['small', 'medium', 'large'] as const;
/**
 * Relies on "as const" above; without it, this type would be any string.
 */
export type TypographyScale = (typeof TYPOGRAPHY_SCALES)[number];

/**
 * What the small and the large scale set, in pixels. The medium one sets nothing: it stands in the style sheet, where a
 * theme can change it. The steps are not even: each was chosen by eye.
 */
export const TYPOGRAPHY_SCALE_METRICS: Readonly<
  Record<`--${string}`, readonly [small: number, large: number]>
> = Object.freeze({
  // geometry
  '--mv-control-size': [30, 34],

  // ui
  '--mv-type-ui-micro': [10, 12],
  '--mv-type-ui-caption': [11, 13],
  '--mv-type-ui-hint': [12, 14],
  '--mv-type-ui-meta': [12, 14],
  '--mv-type-ui-label': [13, 16],
  '--mv-type-ui-control': [13, 16],
  '--mv-type-ui-body': [13, 16],
  '--mv-type-ui-body-large': [14, 16],
  '--mv-type-ui-section-title': [15, 18],
  '--mv-type-ui-title': [16, 19],
  '--mv-type-ui-heading': [18, 21],
  '--mv-type-ui-page-title': [20, 23],
  '--mv-type-ui-display': [24, 27],
  '--mv-type-ui-hero': [28, 31],

  // left sidebar
  '--mv-type-left-sidebar-content': [13, 16],
  '--mv-type-left-sidebar-meta': [11, 14],
  '--mv-type-left-sidebar-line-height': [18, 21],

  // header
  '--mv-type-header-content': [13, 16],
  '--mv-type-header-line-height': [18, 21],
  '--mv-type-header-meta': [12, 14],
  '--mv-type-header-meta-line-height': [17, 19],

  // editor
  '--mv-type-editor-content': [14, 16],
  '--mv-type-editor-line-height': [23, 26],
  '--mv-type-editor-data': [12, 14],
  '--mv-type-editor-code': [12, 14],
  '--mv-type-editor-heading-1': [28, 32],
  '--mv-type-editor-heading-2': [22, 24],
  '--mv-type-editor-heading-3': [18, 20],
  '--mv-type-editor-heading-4': [16, 18],
  '--mv-type-editor-heading-5': [15, 17],
  '--mv-type-editor-heading-6': [14, 16],

  // right sidebar
  '--mv-type-right-sidebar-content': [13, 16],
  '--mv-type-right-sidebar-control-line-height': [18, 21],
  '--mv-type-right-sidebar-meta': [12, 14],
  '--mv-type-right-sidebar-meta-line-height': [18, 20],
  '--mv-type-right-sidebar-caption': [11, 13],
  '--mv-type-right-sidebar-caption-line-height': [16, 18],
  '--mv-type-right-sidebar-micro': [10, 12],
  '--mv-type-right-sidebar-micro-line-height': [14, 16],
  '--mv-type-right-sidebar-code': [12, 14],
  '--mv-type-terminal': [12, 14],
  '--mv-type-right-sidebar-heading-1': [19, 23],
  '--mv-type-right-sidebar-heading-2': [15, 18],
});

/**
 * Strict comparison, so 'Large' and numbers are refused. A further name in the array would pass
 * here at once, while the pairs in the table have room for two scales only.
 */
export function isTypographyScale(value: unknown): value is TypographyScale {
  return TYPOGRAPHY_SCALES.some((scale) => scale === value);
}
