/*
 * Decides from a block's measures and the size of its document whether the block is drawn in full,
 * drawn in part, held back or left as source. The document's size is first reduced to a profile,
 * and the block to a frozen record of counts. Both go into one decision, which holds the counts
 * against the limits of that feature and profile and adds the outcome to the work counters.
 * Decisions are plain data that carry the budget version; nothing is drawn here.
 */
import { countMarkdownWork } from './work-counters.ts';
import { getUtf8ByteLength } from '../../../core/utf8-length.ts';

/*
 * How much of a block is drawn. Blocks cost far more to draw than to read as source, and the larger the document, the
 * less each of them may cost.
 */

/** Widgets that were made under other budgets are made anew. */
const MARKDOWN_RENDER_BUDGET_VERSION = '2026-07-14.1';

export type MarkdownDocumentProfile = 'normal' | 'large' | 'extreme';

/**
 * Narrower than BlockEmbedKind in plans.ts: web embeds and block formulas have no limits here.
 */
export type MarkdownBlockFeatureId =
  | 'codeBlock'
  | 'htmlBlock'
  | 'horizontalRule'
  | 'mermaid'
  | 'mdxComponent'
  | 'table'
  | 'video';

export interface MarkdownBlockComplexity {
  /** In UTF-8. */
  readonly sourceBytes: number;
  readonly sourceLines: number;
  /** What the feature counts its work in: rows, lines, sources. */
  readonly logicalItems: number;
  readonly estimatedDomNodes: number;
  /**
   * Compared for HTML blocks and MDX components alone.
   */
  readonly nestingDepth: number;
  /**
   * Compared for HTML blocks alone.
   */
  readonly assetCount: number;
  /** Of the widest item: columns, tabs. */
  readonly maximumItemBreadth: number;
}

/** An exceeded number of assets counts as "logical-items". */
type MarkdownBudgetReason =
  | 'async-work'
  | 'dom-nodes'
  | 'nesting-depth'
  | 'source-bytes'
  | 'source-lines'
  | 'logical-items';

interface Versioned {
  readonly budgetVersion: string;
}

export type MarkdownMountedBlockExecution = Versioned &
  (
    | { readonly mode: 'rich' }
    /** Only the rows in view are drawn, and so many more on each side. */
    | { readonly mode: 'windowed'; readonly overscanItems: number }
    /** The heavy work waits until the user asks for it. */
    | { readonly mode: 'deferred'; readonly reason: MarkdownBudgetReason }
  );

/**
 * Adds the one outcome that a MarkdownBlockAtomPlan can't carry, so a caller has to rule out
 * 'visibleSource' before it builds such a plan.
 */
export type MarkdownBlockExecution =
  | MarkdownMountedBlockExecution
  | (Versioned & { readonly mode: 'visibleSource'; readonly reason: MarkdownBudgetReason });

type VisibleSourceExecution = Extract<MarkdownBlockExecution, { mode: 'visibleSource' }>;
type ByProfile = Readonly<Record<MarkdownDocumentProfile, number>>;

const KIB = 1024;
const MIB = 1024 * KIB;

/**
 * The first match wins, so the stricter profile has to stand first: 300,000 lines exceed both
 * entries, and would count as 'large' if the order were turned round.
 */
const PROFILES = [
  { profile: 'extreme', sourceUnits: 10 * MIB, lines: 250_000 },
  { profile: 'large', sourceUnits: MIB, lines: 50_000 },
] as const;

const TABLE_RICH_ROWS: ByProfile = { normal: 120, large: 80, extreme: 40 };
const TABLE_RICH_DOM_NODES: ByProfile = { normal: 5_000, large: 3_000, extreme: 1_500 };
const TABLE_RICH_BYTES: ByProfile = { normal: 256 * KIB, large: 160 * KIB, extreme: 96 * KIB };
/**
 * From here on the table limits are the same for all profiles; they bound what may still be
 * windowed.
 */
const TABLE_WINDOWED_MAX_LOGICAL_NODES = 120_000;
const TABLE_OVERSCAN_ROWS = 8;
const MARKDOWN_TABLE_MODEL_ROW_LIMIT = 5_000;
const MARKDOWN_TABLE_MODEL_COLUMN_LIMIT = 64;
const MARKDOWN_TABLE_MODEL_SOURCE_BYTE_LIMIT = 4 * MIB;

const HTML_RICH_BYTES: ByProfile = { normal: 48 * KIB, large: 32 * KIB, extreme: 16 * KIB };
const HTML_RICH_NODES: ByProfile = { normal: 800, large: 500, extreme: 250 };
const HTML_RICH_DEPTH: ByProfile = { normal: 48, large: 40, extreme: 32 };
const HTML_RICH_ASSETS: ByProfile = { normal: 32, large: 20, extreme: 12 };
/**
 * The deferred limits don't depend on the profile. Each has to stay above its rich limits, or
 * nothing would be left between them to defer.
 */
const HTML_DEFERRED_MAX_BYTES = 256 * KIB;
const HTML_DEFERRED_MAX_NODES = 5_000;
const HTML_DEFERRED_MAX_DEPTH = 96;
const HTML_DEFERRED_MAX_ASSETS = 128;

const CODE_RICH_BYTES: ByProfile = { normal: 128 * KIB, large: 96 * KIB, extreme: 48 * KIB };
const CODE_RICH_LINES: ByProfile = { normal: 512, large: 320, extreme: 160 };

const MERMAID_RICH_BYTES: ByProfile = { normal: 32 * KIB, large: 24 * KIB, extreme: 12 * KIB };
const MERMAID_RICH_ITEMS: ByProfile = { normal: 1_000, large: 700, extreme: 350 };
const MERMAID_DEFERRED_MAX_BYTES = 128 * KIB;
const MERMAID_DEFERRED_MAX_ITEMS = 4_000;

/**
 * One frozen object serves for all rich decisions; the other outcomes are built anew for each
 * call.
 */
export const MARKDOWN_RICH_BLOCK_EXECUTION: MarkdownMountedBlockExecution = Object.freeze({
  mode: 'rich',
  budgetVersion: MARKDOWN_RENDER_BUDGET_VERSION,
});

export function getMarkdownDocumentProfile({
  sourceUnits,
  lines,
}: {
  readonly sourceUnits: number;
  readonly lines: number;
}): MarkdownDocumentProfile {
  // One exceeded measure is enough: 300 KiB of text on 60,000 lines is 'large'. Exactly 50,000
  // lines are still 'normal'.
  const exceeded = PROFILES.find((each) => sourceUnits > each.sourceUnits || lines > each.lines);
  return exceeded?.profile ?? 'normal';
}

export function decideMarkdownBlockExecution(
  feature: MarkdownBlockFeatureId,
  complexity: MarkdownBlockComplexity,
  profile: MarkdownDocumentProfile,
): MarkdownBlockExecution {
  const execution = compareWithLimits(feature, complexity, profile);
  // Counts decisions, not blocks: deciding twice about the same table adds two to a key such as
  // "table windowed".
  countMarkdownWork(`${feature} ${execution.mode}`);
  return execution;
}

/** A measure that equals its limit is within it. The first limit that is exceeded gives the reason. */
function compareWithLimits(
  feature: MarkdownBlockFeatureId,
  complexity: MarkdownBlockComplexity,
  profile: MarkdownDocumentProfile,
): MarkdownBlockExecution {
  const { sourceBytes, sourceLines, logicalItems, estimatedDomNodes, nestingDepth, assetCount } = complexity;
  switch (feature) {
    // Neither the measures nor the profile matter to these two.
    case 'horizontalRule':
    case 'video':
      return MARKDOWN_RICH_BLOCK_EXECUTION;

    // Borrows the rich limits of HTML, so a change to those tables moves this one too. There is no
    // deferred step: in a 'large' document, 600 nodes exceed 500 and leave a component as source,
    // where an HTML block would be deferred.
    case 'mdxComponent':
      return richOrSource([
        [sourceBytes, HTML_RICH_BYTES[profile], 'source-bytes'],
        [estimatedDomNodes, HTML_RICH_NODES[profile], 'dom-nodes'],
        [nestingDepth, HTML_RICH_DEPTH[profile], 'nesting-depth'],
      ]);

    // 400 lines are rich in a 'normal' document, but source in a 'large' one, where 320 is the
    // most.
    case 'codeBlock':
      return richOrSource([
        [sourceBytes, CODE_RICH_BYTES[profile], 'source-bytes'],
        [sourceLines, CODE_RICH_LINES[profile], 'source-lines'],
      ]);

    case 'table': {
      const isRich =
        logicalItems <= TABLE_RICH_ROWS[profile] &&
        estimatedDomNodes <= TABLE_RICH_DOM_NODES[profile] &&
        sourceBytes <= TABLE_RICH_BYTES[profile];
      if (isRich) return MARKDOWN_RICH_BLOCK_EXECUTION;
      // Reached once a rich limit is exceeded. 200 rows in a 'normal' document are over 120 but
      // under 5,000, so the table is windowed if its other measures fit too. The breadth in
      // columns is compared only at this stage.
      const reason = firstExceeded([
        [sourceBytes, MARKDOWN_TABLE_MODEL_SOURCE_BYTE_LIMIT, 'source-bytes'],
        [logicalItems, MARKDOWN_TABLE_MODEL_ROW_LIMIT, 'logical-items'],
        [complexity.maximumItemBreadth, MARKDOWN_TABLE_MODEL_COLUMN_LIMIT, 'logical-items'],
        [estimatedDomNodes, TABLE_WINDOWED_MAX_LOGICAL_NODES, 'dom-nodes'],
      ]);
      return reason ? source(reason) : versioned({ mode: 'windowed', overscanItems: TABLE_OVERSCAN_ROWS });
    }

    // In a 'normal' document, 60 KiB exceed the rich 48 KiB but not the 256 KiB for deferring, so
    // the block waits with the reason 'source-bytes'; 300 KiB stay source.
    case 'htmlBlock':
      return richOrLater(
        [
          [sourceBytes, HTML_RICH_BYTES[profile], 'source-bytes'],
          [estimatedDomNodes, HTML_RICH_NODES[profile], 'dom-nodes'],
          [nestingDepth, HTML_RICH_DEPTH[profile], 'nesting-depth'],
          [assetCount, HTML_RICH_ASSETS[profile], 'logical-items'],
        ],
        [
          [sourceBytes, HTML_DEFERRED_MAX_BYTES, 'source-bytes'],
          [estimatedDomNodes, HTML_DEFERRED_MAX_NODES, 'dom-nodes'],
          [nestingDepth, HTML_DEFERRED_MAX_DEPTH, 'nesting-depth'],
          [assetCount, HTML_DEFERRED_MAX_ASSETS, 'logical-items'],
        ],
      );

    // Both rich limits give 'async-work', so a deferred diagram has no other reason. Only a
    // refusal names the measure that was too large.
    case 'mermaid':
      return richOrLater(
        [
          [sourceBytes, MERMAID_RICH_BYTES[profile], 'async-work'],
          [logicalItems, MERMAID_RICH_ITEMS[profile], 'async-work'],
        ],
        [
          [sourceBytes, MERMAID_DEFERRED_MAX_BYTES, 'source-bytes'],
          [logicalItems, MERMAID_DEFERRED_MAX_ITEMS, 'logical-items'],
        ],
      );
  }
}

type Limit = readonly [measured: number, most: number, reason: MarkdownBudgetReason];

function firstExceeded(limits: readonly Limit[]): MarkdownBudgetReason | null {
  return limits.find(([measured, most]) => measured > most)?.[2] ?? null;
}

function richOrSource(limits: readonly Limit[]): MarkdownBlockExecution {
  const reason = firstExceeded(limits);
  return reason ? source(reason) : MARKDOWN_RICH_BLOCK_EXECUTION;
}

/**
 * The reason comes from the list that settled the outcome: a deferred block names the rich limit
 * it broke, a refused one the deferred limit. The second list is read only after the first has
 * failed.
 */
function richOrLater(rich: readonly Limit[], deferred: readonly Limit[]): MarkdownBlockExecution {
  const reason = firstExceeded(rich);
  if (!reason) return MARKDOWN_RICH_BLOCK_EXECUTION;
  const refusal = firstExceeded(deferred);
  return refusal ? source(refusal) : versioned({ mode: 'deferred', reason });
}

function source(reason: MarkdownBudgetReason): VisibleSourceExecution {
  return versioned({ mode: 'visibleSource', reason });
}

/**
 * Keeps the literal type of `mode`, so that results still fit the unions above.
 */
function versioned<Decision extends object>(decision: Decision): Decision & Versioned {
  return { ...decision, budgetVersion: MARKDOWN_RENDER_BUDGET_VERSION };
}

type MeasuredComplexity = Pick<
  MarkdownBlockComplexity,
  'logicalItems' | 'estimatedDomNodes' | 'nestingDepth' | 'assetCount'
> &
  Partial<Pick<MarkdownBlockComplexity, 'sourceBytes' | 'sourceLines' | 'maximumItemBreadth'>>;

/** Bytes and lines are counted in the source unless they are known already. */
export function createMarkdownBlockComplexity(
  text: string,
  measured: MeasuredComplexity,
): MarkdownBlockComplexity {
  // Estimates may be fractions or negative: 12.7 becomes 12, and -3 becomes 0. Bytes and lines
  // that the caller hands over don't pass through here and are taken as they are.
  const count = (value: number) => Math.max(0, Math.floor(value));
  // A line break at the end opens one more line: "a\nb\n" has 3. Without a given breadth, the
  // widest item counts as 1.
  return Object.freeze({
    sourceBytes: measured.sourceBytes ?? getUtf8ByteLength(text),
    sourceLines: measured.sourceLines ?? text.split('\n').length,
    logicalItems: count(measured.logicalItems),
    estimatedDomNodes: count(measured.estimatedDomNodes),
    nestingDepth: count(measured.nestingDepth),
    assetCount: count(measured.assetCount),
    maximumItemBreadth: count(measured.maximumItemBreadth ?? 1),
  });
}

/**
 * Takes refusals only, so the execution must be narrowed by its mode first. The text is fixed
 * English and doesn't go through the localization facet.
 */
export function getMarkdownBudgetFallbackMessage(
  feature: MarkdownBlockFeatureId,
  { reason, budgetVersion }: VisibleSourceExecution,
): string {
  return `${feature} rich preview disabled by ${reason} budget (${budgetVersion})`;
}
