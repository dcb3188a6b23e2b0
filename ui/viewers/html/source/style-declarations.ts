/*
 * Checks a value for one style property and writes it into the text of a `style` attribute. The
 * attribute is parsed only to find places; the result is cut from the original string, so other
 * declarations and comments keep their spelling. Values must be validated first, since the writing
 * step inserts them unchecked.
 */
import { parse } from 'postcss';

/** What can be set on the page. */
export const HTML_STYLE_PROPERTIES = [
  'font-family',
  'font-size',
  'font-weight',
  'color',
  'background-color',
  'text-align',
  'line-height',
  'margin',
  'padding',
  'border-radius',
  'width',
  'height',
] as const;
export type HtmlStyleProperty = (typeof HTML_STYLE_PROPERTIES)[number];

const MAX_VALUE = 256;
// oxlint-disable-next-line no-control-regex -- they would end the declaration
const LEAVES_DECLARATION = /[;{}<>!\\\u0000-\u001F]|\b(?:url|expression|attr)\s*\(/i;

/** An empty value takes the declaration away. */
export function validStyleValue(property: HtmlStyleProperty, value: string): boolean {
  if (value.length > MAX_VALUE || LEAVES_DECLARATION.test(value)) return false;
  // Where `CSS.supports` does not exist, whatever passed the pattern is accepted.
  return value === '' || (globalThis.CSS?.supports?.(property, value) ?? true);
}

/** The `style` attribute with that value; the rest stays letter for letter. */
export function setStyleDeclaration(style: string, property: HtmlStyleProperty, value: string): string {
  // A declaration list alone is no rule, so it is wrapped in one, and its two letters are taken
  // off each offset. A brace in the style that closes the rule early gives a second rule or an
  // error.
  const opening = 'a{';
  const { nodes: rules } = parse(`${opening}${style}}`);
  const [rule] = rules;
  if (rules.length !== 1 || rule?.type !== 'rule') throw new Error('unsupported');
  const nodes = rule.nodes.map((node) => ({ node, start: node.source!.start!.offset - opening.length }));
  if (nodes.some(({ node }) => node.type !== 'decl' && node.type !== 'comment'))
    throw new Error('unsupported');

  const found = nodes.flatMap(({ node, start }, index) =>
    node.type === 'decl' && node.prop.toLowerCase() === property
      ? [{ node, start, next: nodes[index + 1] }]
      : [],
  );
  const [known] = found;
  if (found.length > 1 || known?.node.important) throw new Error('unsupported');
  if (!known) return value === '' ? style : appendDeclaration(style, `${property}: ${value}`);
  const { node, start, next } = known;
  // Cuts up to the next node: `color:red; margin:0` without its color is `margin:0`.
  if (value === '')
    return next ? style.slice(0, start) + style.slice(next.start) : style.slice(0, start).trimEnd();
  const from = start + node.prop.length + (node.raws.between ?? '').length;
  const raw = node.raws.value?.raw ?? node.value;
  const bare = node.value.trimEnd();
  const old = raw.startsWith(bare) ? bare : raw; // what else it holds are comments
  return style.slice(0, from) + value + style.slice(from + old.length);
}

function appendDeclaration(style: string, declaration: string): string {
  // A list that ends with a semicolon still does afterwards; one without stays without.
  const before = style.trimEnd();
  if (before === '') return declaration;
  return before.endsWith(';') ? `${before} ${declaration};` : `${before}; ${declaration}`;
}
