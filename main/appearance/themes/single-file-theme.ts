/*
 * Reads a theme whose metadata and target style sheets share one CSS file, and splits it into
 * validated metadata and one CSS text for each target. The sheet is parsed first; without a
 * top-level metadata block the answer is null, and from there on every departure from the expected
 * structure throws. The target blocks are collected before the metadata is read, because the list
 * of targets is part of what parseThemeMetadata receives. The contents of each block are then
 * written out without their wrapper.
 */
import { root as createRoot, type AtRule, type ChildNode, type Root } from 'postcss';
import type { ColorMode } from '#shared/appearance/sub-theme-first-paint.ts';
import { THEME_TARGETS, type ThemeTarget } from '#shared/appearance/theme-records.ts';
import { parseThemeCss } from './parse-theme-css.ts';
import { parseThemeMetadata, type ThemeIdRule, type ThemeMetadata } from './theme-manifest.ts';

/** A theme whose metadata and style sheets all stand in one CSS file. */
export interface SingleFileTheme extends ThemeMetadata {
  /**
   * Has a key for each declared target and no other. An empty block gives an empty text.
   */
  readonly stylesheets: Readonly<Partial<Record<ThemeTarget, string>>>;
  /** The colour presets of earlier releases that this theme has replaced. */
  readonly legacyPresets?: Readonly<Partial<Record<ColorMode, string>>>;
  /** Where it stands among the themes that come with MarroVek. */
  readonly builtinOrder?: number;
}

interface SingleFileThemeOptions extends ThemeIdRule {
  readonly sourcePath?: string;
  readonly allowBuiltinCompatibilityMetadata?: boolean;
}

const METADATA = ['id', 'name', 'version', 'author', 'modes', 'compatible-root-themes'];
const BUILTIN_METADATA = ['builtin-order', 'legacy-light-preset', 'legacy-dark-preset'];
/**
 * The two modes differ: `neutral` exists only for light, `default` only for dark.
 */
const LEGACY_PRESETS: Readonly<Record<ColorMode, readonly string[]>> = {
  light: ['neutral', 'warm', 'graphite'],
  dark: ['default', 'warm', 'graphite'],
};
const MAX_BUILTIN_ORDER = 10_000;

/** Null when the style sheet says nothing about being a theme. */
export function parseSingleFileThemeCss(
  css: string,
  options: SingleFileThemeOptions = {},
): SingleFileTheme | null {
  if (typeof css !== 'string') throw new TypeError('Theme CSS must be a string.');
  const root = parseThemeCss(css, options.sourcePath ?? 'theme.css');
  const [metadataBlock, ...furtherBlocks] = root.nodes.filter(
    (node): node is AtRule => atRuleName(node) === 'marrovek-theme',
  );
  // Comes before the structural checks, so that an ordinary style sheet can be told from a faulty
  // theme. A sheet that cannot be parsed has already thrown.
  if (metadataBlock === undefined) return null;
  if (furtherBlocks.length > 0) {
    throw new TypeError('A single-file theme must contain exactly one @marrovek-theme block.');
  }
  if (metadataBlock.params !== '' || !metadataBlock.nodes) {
    throw new TypeError('@marrovek-theme must be a top-level declaration block.');
  }
  const blocks = readTargetBlocks(root, metadataBlock);
  const metadata = readMetadata(metadataBlock, options.allowBuiltinCompatibilityMetadata === true);
  if (blocks.size === 0) throw new TypeError('A single-file theme must declare at least one target.');

  // Gives the targets in the order of THEME_TARGETS, however the file arranges its blocks.
  const targets = THEME_TARGETS.filter((target) => blocks.has(target));
  // Absent properties are left out rather than passed as undefined. Missing modes arrive as an
  // empty list, while a missing `compatible-root-themes` leaves no key.
  const theme = parseThemeMetadata(
    {
      ...Object.fromEntries(['id', 'name', 'version', 'author'].flatMap((key) => entryOf(metadata, key))),
      modes: splitWords(metadata.get('modes')),
      targets,
      ...(metadata.has('compatible-root-themes') && {
        compatibleRootThemeIds: splitWords(metadata.get('compatible-root-themes')),
      }),
    },
    options,
  );
  return Object.freeze({
    ...theme,
    stylesheets: Object.freeze(
      Object.fromEntries(targets.map((target) => [target, writeBlock(blocks.get(target)!)])),
    ),
    ...readBuiltinMetadata(metadata),
  });
}

function atRuleName(node: ChildNode): string | null {
  return node.type === 'atrule' ? node.name.toLowerCase() : null;
}

function readTargetBlocks(root: Root, metadataBlock: AtRule): Map<ThemeTarget, AtRule> {
  const blocks = new Map<ThemeTarget, AtRule>();
  for (const node of root.nodes) {
    // A charset rule is tolerated but belongs to no target, so it does not reach the output.
    if (node === metadataBlock || atRuleName(node) === 'charset') continue;
    // A plain rule such as `:root {}` beside the blocks is refused: it would belong to no target.
    if (node.type !== 'atrule' || atRuleName(node) !== 'marrovek') {
      throw new TypeError('Coordinated theme CSS rules must be inside a top-level @marrovek target block.');
    }
    // The whole of the parameters must be one target: `CSV` is read as `csv`, but `csv, markdown`
    // matches nothing.
    const name = node.params.toLowerCase();
    const target = THEME_TARGETS.find((candidate) => candidate === name);
    if (target === undefined) throw new TypeError(`Unsupported theme target: ${name || '(empty)'}.`);
    if (!node.nodes) throw new TypeError(`@marrovek ${target} must be a top-level CSS block.`);
    if (blocks.has(target)) throw new TypeError(`Duplicate theme target: ${target}.`);
    blocks.set(target, node);
  }
  // The loop above sees only the top level. This walk finds control blocks at any depth, which
  // would otherwise be written out as part of a target's CSS.
  root.walkAtRules(/^marrovek(?:-theme)?$/i, ({ parent }) => {
    if (parent !== root) throw new TypeError('MarroVek control blocks must be top-level.');
  });
  return blocks;
}

function readMetadata(block: AtRule, withBuiltinMetadata: boolean): Map<string, string> {
  // Without permission the built-in names are as unknown as a misspelt one and give the same
  // error.
  const known = withBuiltinMetadata ? [...METADATA, ...BUILTIN_METADATA] : METADATA;
  const metadata = new Map<string, string>();
  for (const node of block.nodes ?? []) {
    if (node.type !== 'decl') throw new TypeError('@marrovek-theme may contain metadata declarations only.');
    // The parser has already put property names in lower case and dropped comments, so `Name`
    // beside `name` is a duplicate and a comment in the block does no harm.
    const { prop: property } = node;
    if (!known.includes(property)) throw new TypeError(`Unsupported theme metadata property: ${property}.`);
    if (metadata.has(property)) throw new TypeError(`Duplicate theme metadata property: ${property}.`);
    metadata.set(property, node.value);
  }
  return metadata;
}

/**
 * Returns an empty object unless built-in metadata was allowed, since readMetadata refuses these
 * names otherwise.
 */
function readBuiltinMetadata(
  metadata: ReadonlyMap<string, string>,
): Pick<SingleFileTheme, 'legacyPresets' | 'builtinOrder'> {
  const legacyPresets: Partial<Record<ColorMode, string>> = {};
  for (const mode of ['light', 'dark'] as const) {
    const preset = metadata.get(`legacy-${mode}-preset`);
    if (preset === undefined) continue;
    if (!LEGACY_PRESETS[mode].includes(preset)) {
      throw new TypeError(`Unsupported built-in legacy ${mode} preset: ${preset}.`);
    }
    legacyPresets[mode] = preset;
  }
  const order = metadata.get('builtin-order');
  // Digits only: `-1` and `1.5` are refused, `007` is taken as 7.
  if (order !== undefined && !/^\d+$/.test(order)) {
    throw new TypeError('Built-in Sub Theme order must be a non-negative integer.');
  }
  // Without an order this compares NaN, which is never greater, so the check passes. 10000 is
  // still accepted, 10001 is not.
  if (Number(order) > MAX_BUILTIN_ORDER) {
    throw new TypeError('Built-in Sub Theme order is outside the supported range.');
  }
  return {
    ...(Object.keys(legacyPresets).length > 0 && { legacyPresets: Object.freeze(legacyPresets) }),
    ...(order !== undefined && { builtinOrder: Number(order) }),
  };
}

/**
 * Gives one pair or none, so that flatMap drops the properties which the block does not have.
 */
function entryOf(metadata: ReadonlyMap<string, string>, key: string): [string, string][] {
  const value = metadata.get(key);
  return value === undefined ? [] : [[key, value]];
}

/**
 * Any run of white space separates, and a missing text gives an empty list. Repeated words are
 * kept.
 */
function splitWords(text = ''): string[] {
  return text.split(/\s+/).filter((word) => word !== '');
}

function writeBlock(block: AtRule): string {
  return createRoot({ nodes: block.nodes ?? [] })
    .toString()
    .trim();
}
