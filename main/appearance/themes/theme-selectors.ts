import type { ThemeTarget } from '#shared/appearance/theme-records.ts';
import { readCssTokens } from './css-tokens.ts';

/** Each stands for the element of the page that has the appearance. */
const rootAliases = String.raw`(?:\.theme-root|:root|html|body|#write)`;

const ALIAS_AT_START = new RegExp(String.raw`^${rootAliases}(?=$|[\s>+~:.#[\]])`);
const ALIAS_ANYWHERE = new RegExp(String.raw`(?:^|[\s>+~,(])${rootAliases}(?=$|[\s>+~:.#[\],)])`);
const DARK_CLASS = new RegExp(String.raw`(?:^|[^\w-]|${rootAliases})\.dark(?![\w-])`, 'i');
const LIGHT_ROOT = new RegExp(`^${rootAliases}$`);
const DARK_ROOT = new RegExp(String.raw`^(?:${rootAliases}\.dark|\.dark \s*${rootAliases})$`);
const OPENING = /^(?:function|\(|\[)-token$/;
const CLOSING = /^[)\]]-token$/;

export function isDarkSelector(selector: string): boolean {
  return DARK_CLASS.test(selector);
}

/** The selectors of a list; commas in brackets and quotes separate nothing. */
export function splitSelectorList(list: string): string[] {
  const selectors = [''];
  let depth = 0;
  for (const { type, text } of readCssTokens(list)) {
    if (OPENING.test(type)) depth += 1;
    if (CLOSING.test(type)) depth -= 1;
    if (type === 'comma-token' && depth === 0) selectors.push('');
    else selectors[selectors.length - 1] += text;
  }
  return selectors.map((selector) => selector.trim());
}

/** The list for the elements that show the theme. Throws when the author means any other element. */
export function scopeSelectorList(list: string, themeId: string, target: ThemeTarget): string {
  const selectors = splitSelectorList(list);
  for (const selector of selectors) assertOneRoot(selector);
  const scope = `[data-mv-appearance-root][data-sub-theme-id="${themeId}"]`;
  const scoped = selectors.map((selector) => {
    if (LIGHT_ROOT.test(selector)) return scope;
    if (DARK_ROOT.test(selector)) return `${scope}:where(.dark)`;
    throw new TypeError(`${target} Sub Themes may only declare root-level public tokens.`);
  });
  return scoped.join(', ');
}

/** Tells authors what is wrong with a selector that reaches further than a theme may. */
function assertOneRoot(selector: string): void {
  if (selector === '') throw new TypeError('Theme CSS contains an empty selector.');
  const fail = (complaint: string) => {
    throw new TypeError(`Theme CSS ${complaint}: ${selector}.`);
  };
  if (/:global\(|:host|::part/.test(selector)) fail('selector can escape its surface');

  const fromAlias = selector.replace(/^\.dark \s*/, '');
  const found = ALIAS_AT_START.exec(fromAlias) ?? ALIAS_AT_START.exec(selector);
  if (!found && ALIAS_ANYWHERE.test(selector)) fail('root aliases must start the selector');
  const behindAlias = found ? found.input.slice(found[0].length) : ` ${selector}`;
  if (found && ALIAS_ANYWHERE.test(behindAlias)) fail('selector contains more than one root alias');
  if (reachesSibling(behindAlias)) fail('selector can escape its surface');
}

/** Whether the first step away from the root leads to an element beside it. */
function reachesSibling(behindAlias: string): boolean {
  let depth = 0;
  let rest = behindAlias;
  for (const { type, text } of readCssTokens(behindAlias)) {
    if (OPENING.test(type)) depth += 1;
    if (CLOSING.test(type)) depth -= 1;
    if (depth === 0 && (type === 'whitespace-token' || /^(?:[+~>]|\|\|)/.test(rest))) {
      return /^\s*(?:[+~]|\|\|)/.test(rest);
    }
    rest = rest.slice(text.length);
  }
  return false;
}
