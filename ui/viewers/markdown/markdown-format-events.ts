/** Dispatched on the window with {active} whenever a markdown editor gains the focus or the last one loses it. */
export const MARKDOWN_FORMAT_ACTIVE_EVENT = 'marrovek:markdown-format-active';
/** Dispatched on the window with {type}: the focused markdown editor applies the format. */
export const MARKDOWN_FORMAT_SHORTCUT_EVENT = 'marrovek:markdown-format-shortcut';

const MARKDOWN_FORMAT_COMMANDS = ['strong', 'emphasis', 'underline', 'strike'] as const;
export type MarkdownFormatCommand = (typeof MARKDOWN_FORMAT_COMMANDS)[number];

export function isMarkdownFormatCommand(value: unknown): value is MarkdownFormatCommand {
  return MARKDOWN_FORMAT_COMMANDS.some((command) => command === value);
}
