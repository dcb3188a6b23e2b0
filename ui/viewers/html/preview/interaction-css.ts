const SELECTABLE = [
  'input',
  'textarea',
  '[contenteditable=""]',
  '[contenteditable="true"]',
  'pre',
  'code',
  'kbd',
  'samp',
];
const PRESSABLE = [
  'button',
  'a',
  'summary',
  ...['button', 'checkbox', 'radio', 'reset', 'submit'].map((type) => `input[type="${type}"]`),
];

/**
 * Lets a previewed page behave like an application, where pressing and dragging selects no text. Fields and code stay
 * selectable.
 */
export function getHtmlPreviewInteractionCss(rootSelector: string): string {
  const rule = (selector: string, value: string): string =>
    `${selector} { -webkit-user-select: ${value} !important; user-select: ${value} !important; }`;
  // :where adds no weight, so that each rule wins over the one before.
  return [
    rule(`${rootSelector}, ${rootSelector} *`, 'none'),
    rule(`${rootSelector} :where(${SELECTABLE.join(', ')})`, 'text'),
    rule(`${rootSelector} :where(${PRESSABLE.join(', ')})`, 'none'),
  ].join('\n');
}
