export const TYPOGRAPHY_SCALES = ['small', 'medium', 'large'] as const;
export type TypographyScale = (typeof TYPOGRAPHY_SCALES)[number];

/** What each scale sets, in pixels, in the order of the scales. The steps are not even: each was chosen by eye. */
export const TYPOGRAPHY_SCALE_METRICS: Readonly<Record<`--${string}`, readonly [number, number, number]>> =
  Object.freeze({
    // geometry
    '--mv-control-size': [30, 32, 34],

    // ui
    '--mv-user-ui-glyph-font-size': [8, 8, 8],
    '--mv-user-ui-micro-font-size': [10, 11, 12],
    '--mv-user-ui-caption-font-size': [11, 12, 13],
    '--mv-user-ui-hint-font-size': [12, 13, 14],
    '--mv-user-ui-meta-font-size': [12, 13, 14],
    '--mv-user-ui-label-font-size': [13, 14, 16],
    '--mv-user-ui-control-font-size': [13, 14, 16],
    '--mv-user-ui-body-font-size': [13, 14, 16],
    '--mv-user-ui-body-large-font-size': [14, 15, 16],
    '--mv-user-ui-section-title-font-size': [15, 16, 18],
    '--mv-user-ui-title-font-size': [16, 17, 19],
    '--mv-user-ui-heading-font-size': [18, 19, 21],
    '--mv-user-ui-page-title-font-size': [20, 21, 23],
    '--mv-user-ui-display-font-size': [24, 25, 27],
    '--mv-user-ui-hero-font-size': [28, 29, 31],

    // left sidebar
    '--mv-user-left-sidebar-font-size': [13, 14, 16],
    '--mv-user-left-sidebar-meta-font-size': [11, 12, 14],
    '--mv-user-left-sidebar-line-height': [18, 19, 21],

    // header
    '--mv-user-header-font-size': [13, 14, 16],
    '--mv-user-header-line-height': [18, 19, 21],
    '--mv-user-header-meta-font-size': [12, 13, 14],
    '--mv-user-header-meta-line-height': [17, 18, 19],

    // editor
    '--mv-user-text-size-content': [14, 15, 16],
    '--mv-user-editor-line-height': [23, 24, 26],
    '--mv-user-text-size-data': [12, 13, 14],
    '--mv-user-code-font-size': [12, 13, 14],
    '--mv-user-editor-heading-1-font-size': [28, 30, 32],
    '--mv-user-editor-heading-2-font-size': [22, 23, 24],
    '--mv-user-editor-heading-3-font-size': [18, 19, 20],
    '--mv-user-editor-heading-4-font-size': [16, 17, 18],
    '--mv-user-editor-heading-5-font-size': [15, 16, 17],
    '--mv-user-editor-heading-6-font-size': [14, 15, 16],

    // right sidebar
    '--mv-user-text-size-conversation': [13, 14, 16],
    '--mv-user-right-sidebar-control-line-height': [18, 19, 21],
    '--mv-user-right-sidebar-meta-font-size': [12, 13, 14],
    '--mv-user-right-sidebar-meta-line-height': [18, 19, 20],
    '--mv-user-right-sidebar-caption-font-size': [11, 12, 13],
    '--mv-user-right-sidebar-caption-line-height': [16, 17, 18],
    '--mv-user-right-sidebar-micro-font-size': [10, 11, 12],
    '--mv-user-right-sidebar-micro-line-height': [14, 15, 16],
    '--mv-user-right-sidebar-code-font-size': [12, 13, 14],
    '--mv-user-terminal-font-size': [12, 13, 14],
    '--mv-user-right-sidebar-heading-1-font-size': [19, 20, 23],
    '--mv-user-right-sidebar-heading-2-font-size': [15, 16, 18],
  });

export function isTypographyScale(value: unknown): value is TypographyScale {
  return TYPOGRAPHY_SCALES.some((scale) => scale === value);
}
