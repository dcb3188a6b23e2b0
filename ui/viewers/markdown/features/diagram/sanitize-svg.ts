import { exceedsUtf8ByteLimit } from '../../../../core/utf8-length.ts';
import { MAX_DIAGRAM_SVG_BYTES } from '#shared/previews/diagram-records.ts';
import { getSafeMarkdownHref } from '../../safety/href-policy.ts';

/*
 * Whoever writes a diagram also writes a part of its styles. So the drawing is built anew, of nothing but what diagrams
 * need, and of a style only what the browser itself has understood: it loads nothing and runs nothing.
 */

const SVG = 'http://www.w3.org/2000/svg';

const ELEMENTS = new Set(
  `svg g defs symbol use switch title desc path rect circle ellipse line polyline polygon text tspan textPath a marker
  linearGradient radialGradient stop pattern clipPath mask filter feBlend feColorMatrix feComponentTransfer feComposite
  feDropShadow feFlood feFuncA feFuncB feFuncG feFuncR feGaussianBlur feMerge feMergeNode feMorphology feOffset`.split(
    /\s+/,
  ),
);

const ATTRIBUTES = new Set(
  `id class data-look role aria-label aria-labelledby aria-describedby aria-roledescription transform transform-origin viewBox
  preserveAspectRatio x y x1 y1 x2 y2 dx dy cx cy r rx ry width height d points offset orient refX refY markerWidth
  markerHeight markerUnits gradientUnits gradientTransform spreadMethod patternUnits patternTransform clipPathUnits
  maskUnits filterUnits primitiveUnits in in2 result type values mode operator k1 k2 k3 k4 stdDeviation radius
  tableValues slope intercept amplitude exponent fx fy startOffset textLength lengthAdjust fill fill-opacity fill-rule
  stroke stroke-width stroke-opacity stroke-dasharray stroke-dashoffset stroke-linecap stroke-linejoin
  stroke-miterlimit opacity color display visibility overflow clip-path clip-rule mask filter marker-start marker-mid
  marker-end stop-color stop-opacity flood-color flood-opacity font-family font-size font-style font-weight text-anchor
  text-decoration letter-spacing word-spacing alignment-baseline baseline-shift dominant-baseline shape-rendering
  paint-order`.split(/\s+/),
);

/** All other functions are refused: some of them load what they name. */
const FUNCTIONS = new Set(
  `url var calc min max clamp rgb rgba hsl hsla hwb lab lch oklab oklch color color-mix matrix translate translatex
  translatey scale scalex scaley rotate skew skewx skewy cubic-bezier steps linear blur brightness contrast drop-shadow
  grayscale hue-rotate invert opacity saturate sepia`.split(/\s+/),
);

/** Fails for a text without a drawing, and for one that is too large. */
export function sanitizeMermaidSvg(text: string): SVGSVGElement {
  if (exceedsUtf8ByteLimit(text, MAX_DIAGRAM_SVG_BYTES)) {
    throw new Error('Mermaid SVG exceeds the render limit.');
  }
  const template = document.createElement('template'); // nothing in it runs or loads
  template.innerHTML = text;
  const svg = template.content.querySelector('svg');
  const safe = svg && copyElement(svg);
  if (!(safe instanceof SVGSVGElement)) throw new Error('Unable to render diagram.');
  return safe;
}

function copyElement(element: Element): Element | null {
  const { localName, namespaceURI } = element;
  if (namespaceURI !== SVG) return null;
  if (localName === 'style') {
    const style = document.createElementNS(SVG, 'style');
    style.textContent = readStyleSheet(element.textContent ?? '');
    return style;
  }
  if (!ELEMENTS.has(localName)) return null;
  const copy = document.createElementNS(SVG, localName);
  for (const { localName: name, value } of element.attributes) {
    if (name === 'href') copyHref(copy, value);
    else if (name === 'style') copy.setAttribute('style', readInlineStyle(value));
    else if (ATTRIBUTES.has(name) && isHarmless(value)) copy.setAttribute(name, value);
  }
  for (const child of element.childNodes) {
    const next = child instanceof Element ? copyElement(child) : child instanceof Text ? child.data : null;
    if (next !== null) copy.append(next);
  }
  return copy;
}

/** Within the drawing a reference stays; a link only says where it leads, and whoever shows the drawing opens it. */
function copyHref(copy: Element, value: string): void {
  const target = value.trim();
  if (copy.localName !== 'a') {
    if (/^#[\w:.-]+$/.test(target)) copy.setAttribute('href', target);
    return;
  }
  const address = getSafeMarkdownHref(target);
  if (address === null) return;
  copy.setAttribute('data-md-href', address);
  copy.setAttribute('role', 'link');
  copy.setAttribute('tabindex', '0');
}

function readInlineStyle(text: string): string {
  const { style } = document.createElement('i');
  style.cssText = text;
  return writeDeclarations(style);
}

function readStyleSheet(text: string): string {
  const sheet = new CSSStyleSheet(); // it takes no imports
  sheet.replaceSync(text);
  return Array.from(sheet.cssRules, writeRule).join('\n');
}

/** Of the rules for whole sheets a drawing only needs movements. */
function writeRule(rule: CSSRule): string {
  if (rule instanceof CSSStyleRule) return `${rule.selectorText} { ${writeDeclarations(rule.style)} }`;
  if (!(rule instanceof CSSKeyframesRule)) return '';
  const frames = Array.from(rule.cssRules) as CSSKeyframeRule[];
  const steps = frames.map(({ keyText, style }) => `${keyText} { ${writeDeclarations(style)} }`);
  return `@keyframes ${CSS.escape(rule.name)} { ${steps.join(' ')} }`;
}

function writeDeclarations(style: CSSStyleDeclaration): string {
  return Array.from(style, (name) => [name, style.getPropertyValue(name)] as const)
    .filter(([name, value]) => !name.startsWith('--') && value !== '' && isHarmless(value))
    .map(([name, value]) => `${name}: ${value}${style.getPropertyPriority(name) && ' !important'};`)
    .join(' ');
}

/** An address may only name a part of the drawing. With a backslash a word could be spelled so that it looks like none. */
function isHarmless(value: string): boolean {
  if (value.includes('\\')) return false;
  return Array.from(value.matchAll(/([\w-]+)\(/g)).every(({ 0: call, 1: name = '', index }) => {
    const isLocal = /^\s*["']?#/.test(value.slice(index + call.length));
    return FUNCTIONS.has(name.toLowerCase()) && (name.toLowerCase() !== 'url' || isLocal);
  });
}
