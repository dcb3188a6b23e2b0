/*
 * Makes sure that a theme's colours for selected text resolve, and fills in inactive colours that
 * a rule leaves out. Validation flattens the sheet into declarations, then follows var()
 * references from each selection token through every value the theme may give it, once for the
 * light mode and once for the dark. Both runs share the default values and a cache of parsed
 * texts, while the visit count starts anew in each. Completion works on the tree itself and
 * appends declarations to its rules.
 */
import { decl, type Root } from 'postcss';
import type { ThemeTarget } from '#shared/appearance/theme-records.ts';
import { readColorValue, type ColorValue } from './color-value.ts';
import { isDarkSelector } from './theme-selectors.ts';

/** What paints selected text: in the view with the focus, and in the others. */
interface SelectionPair {
  readonly active: string;
  readonly inactive: string;
}

const TEXT_PAIR = { active: '--mv-text-selection-bg', inactive: '--mv-text-selection-inactive-bg' };
const TERMINAL_PAIR = { active: '--mv-terminal-selection', inactive: '--mv-terminal-selection-inactive' };
const MARKDOWN_PAIR = { active: '--mv-md-selection-bg', inactive: '--mv-md-selection-inactive-bg' };
const CSV_PAIR = { active: '--mv-csv-selection-bg', inactive: '--mv-csv-selection-inactive-bg' };

/**
 * A target with an empty list has nothing to check or complete: validation returns at once and
 * completion adds nothing.
 */
const TEXT_SELECTION_TOKEN_PAIRS: Readonly<Record<ThemeTarget, readonly SelectionPair[]>> = Object.freeze({
  application: [TEXT_PAIR, TERMINAL_PAIR],
  typography: [],
  markdown: [MARKDOWN_PAIR],
  csv: [CSV_PAIR],
});

/** The page has no value for these: where a theme sets none, the colours of selected text serve. */
const OPTIONAL_PAIRS: readonly SelectionPair[] = [TERMINAL_PAIR, MARKDOWN_PAIR, CSV_PAIR];
/**
 * The text pair is absent on purpose of the lookup: its tokens are checked even when the theme
 * does not set them, these only when it does.
 */
const OPTIONAL_TOKENS: ReadonlySet<string> = new Set(OPTIONAL_PAIRS.flatMap(tokensOf));

/**
 * Paths multiply with the alternatives: ten tokens in a row with two values each already make 1024
 * of them. The visits are counted over a whole mode, the chain in token names, the length in
 * characters of one value.
 */
const MAX_VISITS = 4096;
const MAX_CHAIN = 32;
const MAX_VALUE_LENGTH = 16_384;

interface ColorTokens {
  /** What a selection colour may refer to. */
  readonly publicColors: ReadonlySet<string>;
  /** What the page defines in any case. */
  readonly inheritedColors: ReadonlySet<string>;
}

interface ThemeDeclaration {
  readonly property: string;
  readonly value: string;
  readonly dark: boolean;
  /** Its rule stands outside of `@media` and `@supports`. */
  readonly unconditional: boolean;
}

/** Throws when selected text could lose its colour: whatever the theme sets must come out as a colour in both modes. */
export function validateSelectionColors(
  sheet: Root,
  { target, ...tokens }: ColorTokens & { readonly target: ThemeTarget },
): void {
  const pairs = TEXT_SELECTION_TOKEN_PAIRS[target];
  if (pairs.length === 0) return;
  const declarations = readDeclarations(sheet);
  const common = declarations.filter(({ dark }) => !dark);
  const edges = defaultEdges(target, pairs);
  // Shared by both modes, so that a text which occurs in both is parsed once.
  const values = new Map<string, ColorValue>();
  const read = (text: string) => {
    const value = values.get(text) ?? readColorValue(text);
    values.set(text, value);
    return value;
  };
  validateMode(pairs, common, edges, tokens, read);
  // Dark declarations go behind the common ones, whatever their order in the sheet, because the
  // last value of a property counts as the strongest.
  const darkLast = [...common, ...declarations.filter(({ dark }) => dark)];
  validateMode(pairs, darkLast, edges, tokens, read);
}

/** Adds the inactive colour wherever a rule sets only the active one. */
export function completeSelectionPairs(sheet: Root, target: ThemeTarget): void {
  sheet.walkRules((rule) => {
    const properties = new Set(rule.nodes.map((node) => (node.type === 'decl' ? node.prop : '')));
    for (const { active, inactive } of TEXT_SELECTION_TOKEN_PAIRS[target]) {
      // Only the rule's own declarations count. One that sets the inactive colour itself keeps it,
      // and one without the active colour is left alone.
      if (!properties.has(active) || properties.has(inactive)) continue;
      const value = `color-mix(in srgb, var(${active}) var(--mv-text-selection-inactive-ratio), transparent)`;
      // Placed in the same rule, the new colour applies under the same selector and conditions as
      // the active one, and follows it through var().
      rule.append(decl({ prop: inactive, value }));
    }
  });
}

function readDeclarations(sheet: Root): ThemeDeclaration[] {
  const declarations: ThemeDeclaration[] = [];
  sheet.walkRules((rule) => {
    const dark = isDarkSelector(rule.selector);
    for (const node of rule.nodes) {
      if (node.type !== 'decl') continue;
      // Any parent other than the sheet makes a rule conditional, another at-rule or an enclosing
      // rule included.
      const unconditional = rule.parent === sheet;
      declarations.push({ property: node.prop, value: node.value, dark, unconditional });
    }
  });
  return declarations;
}

/** The value of each selection token that the theme leaves out. */
function defaultEdges(target: ThemeTarget, pairs: readonly SelectionPair[]): [string, string][] {
  // Each default points one step back: inactive terminal colour, active terminal colour, active
  // text colour, accent.
  const edges: [string, string][] = [
    [TEXT_PAIR.active, 'var(--mv-accent)'],
    [TEXT_PAIR.inactive, `var(${TEXT_PAIR.active})`],
    [TERMINAL_PAIR.active, `var(${TEXT_PAIR.active})`],
    [TERMINAL_PAIR.inactive, `var(${TERMINAL_PAIR.active})`],
  ];
  if (target === 'application') return edges;
  return [
    ...edges,
    ...pairs.flatMap(({ active, inactive }): [string, string][] => [
      [active, `var(${TEXT_PAIR.active})`],
      [inactive, `var(${active})`],
    ]),
  ];
}

/** One colour mode: `declarations` are those that count in it, the strongest last. */
function validateMode(
  pairs: readonly SelectionPair[],
  declarations: readonly ThemeDeclaration[],
  edges: readonly [string, string][],
  { publicColors, inheritedColors }: ColorTokens,
  read: (text: string) => ColorValue,
): void {
  // The theme's declarations come after the defaults and replace them; of several for one property
  // the last stays.
  const last = new Map([...edges, ...declarations.map(({ property, value }) => [property, value] as const)]);
  // Every distinct value of a property is kept, since a weaker one may still apply where the
  // strongest does not.
  const alternatives = new Map<string, Set<string>>();
  for (const { property, value } of declarations) {
    alternatives.set(property, (alternatives.get(property) ?? new Set()).add(value));
  }
  const definite = new Set(declarations.filter((one) => one.unconditional).map(({ property }) => property));
  // An inactive colour that the theme leaves out follows its active one if that is set, and
  // otherwise the inactive text colour. This replaces the default edge.
  for (const { active, inactive } of OPTIONAL_PAIRS) {
    if (alternatives.has(inactive)) continue;
    last.set(inactive, alternatives.has(active) ? `var(${active})` : `var(${TEXT_PAIR.inactive})`);
  }
  const activeOf = new Map(OPTIONAL_PAIRS.map(({ active, inactive }) => [inactive, active]));
  let visits = 0;

  const tokens = pairs.flatMap(tokensOf);
  for (const token of tokens) {
    if (!OPTIONAL_TOKENS.has(token) || alternatives.has(token)) check(last.get(token) ?? '', [token]);
  }
  // The loop above took the strongest value or the default; this one takes each declared value,
  // also those that a later one overrides.
  for (const { property, value } of declarations) {
    if (tokens.includes(property)) check(value, [property]);
  }

  // Goes depth first. `chain` holds the tokens from the starting one to the one whose value is
  // `text`.
  function check(text: string, chain: readonly string[]): void {
    visits += 1;
    if (visits > MAX_VISITS || chain.length > MAX_CHAIN || text.length > MAX_VALUE_LENGTH) {
      throw new TypeError('Selection color dependency limit exceeded.');
    }
    const { references, problem } = read(text);
    for (const { name, fallback } of references) {
      if (!publicColors.has(name)) {
        throw new TypeError(`Selection color references unknown color token: ${name}.`);
      }
      // `undefined` means that no fallback was written, `null` that there is one which cannot be
      // used. The latter passes here and fails below.
      if (fallback === undefined && !isAvailable(name)) {
        throw new TypeError(`Selection color requires a value or fallback for ${name}.`);
      }
      const longer = [...chain, name];
      // If `--a` refers to `--b` and that back to `--a`, the message shows `--a -> --b -> --a`.
      if (chain.includes(name)) {
        throw new TypeError(`Selection color dependency cycle: ${longer.join(' -> ')}.`);
      }
      if (fallback === null) throw new TypeError('Selection color contains an invalid var() fallback.');
      // The fallback is checked even when the token has a value. Its chain includes the token, so
      // a fallback that names its own token is a cycle.
      if (fallback !== undefined) check(fallback, longer);
      for (const value of valuesOf(name)) check(value, longer);
    }
    // Thrown after the references, so that a fault found in one of them is reported first.
    if (problem !== null) throw new TypeError(problem);
  }

  // A token set only under a condition does not count as available by that alone. An inactive one
  // does count when its active partner is set unconditionally.
  function isAvailable(name: string): boolean {
    const active = activeOf.get(name);
    return (
      definite.has(name) ||
      (active !== undefined && definite.has(active)) ||
      (inheritedColors.has(name) && !OPTIONAL_TOKENS.has(name))
    );
  }

  // An optional token that is neither set nor derived yields nothing, which leaves its fallback to
  // count. With only `--mv-csv-selection-bg` set, the inactive CSV token yields
  // `var(--mv-csv-selection-bg)`.
  function valuesOf(name: string): Iterable<string> {
    const set = alternatives.get(name);
    if (set) return set;
    const isDerived = alternatives.has(activeOf.get(name) ?? '');
    const value = OPTIONAL_TOKENS.has(name) && !isDerived ? undefined : last.get(name);
    return value === undefined ? [] : [value];
  }
}

function tokensOf({ active, inactive }: SelectionPair): string[] {
  return [active, inactive];
}
