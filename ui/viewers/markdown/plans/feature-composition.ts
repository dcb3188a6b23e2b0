/*
 * Combines the features of each markdown dialect into one object that parsing, planning and
 * drawing can ask. While it is built, lookup tables are filled from what each feature declares,
 * and conflicts throw. Afterwards nodes are offered to features by syntax name, whereas plans and
 * widgets go straight to the single owner of their kind. Both compositions are built when the
 * module loads and are shared by all callers.
 */
import type { MarkdownDialectId } from '../../markdown-workspace.ts';
import type { MarkdownElementKind } from '../contract/elements.ts';
import type {
  AnyMarkdownFeatureDefinition,
  MarkdownFeatureComposition,
  MarkdownFeatureManifestEntry,
} from '../contract/feature.ts';
import type { BlockEmbedKind, InlineAtomKind } from '../contract/plans.ts';
import { codeBlockFeature } from '../features/code-block/code-block-feature.ts';
import { diagramFeature } from '../features/diagram/diagram-feature.ts';
import { htmlFeature } from '../features/html/html-feature.ts';
import { mathFeature } from '../features/math/math-feature.ts';
import { imageFeature } from '../features/media/image-feature.ts';
import { videoFeature } from '../features/media/video-feature.ts';
import { tabsFeature } from '../features/tabs/tabs-feature.ts';
import { webEmbedFeature } from '../features/media/web-embed-feature.ts';
import { tableFeature } from '../features/table/table-feature.ts';

/*
 * The one place that knows which features there are. Their order decides who may claim a node first.
 */

const GFM_FEATURES: readonly AnyMarkdownFeatureDefinition[] = [
  diagramFeature,
  codeBlockFeature,
  tableFeature,
  mathFeature,
  webEmbedFeature,
  htmlFeature,
  imageFeature,
  videoFeature,
];
/**
 * The tabs come last, so they get a node only after the common features that claim it have
 * declined.
 */
const FEATURES: Readonly<Record<MarkdownDialectId, readonly AnyMarkdownFeatureDefinition[]>> = {
  'marro-gfm': GFM_FEATURES,
  'dervalin-mdx': [...GFM_FEATURES, tabsFeature],
};

/**
 * Must stand below the feature lists, which are read at once; the function it calls is hoisted and
 * may follow.
 */
const compositions: Readonly<Record<MarkdownDialectId, MarkdownFeatureComposition>> = {
  'marro-gfm': createMarkdownFeatureComposition(FEATURES['marro-gfm']),
  'dervalin-mdx': createMarkdownFeatureComposition(FEATURES['dervalin-mdx']),
};

export function getMarkdownFeatureComposition(dialect: MarkdownDialectId): MarkdownFeatureComposition {
  return compositions[dialect];
}

/** Fails for features that don't fit together, before any document is open. */
export function createMarkdownFeatureComposition(
  features: readonly AnyMarkdownFeatureDefinition[],
): MarkdownFeatureComposition {
  const manifest: MarkdownFeatureManifestEntry[] = [];
  const ids = new Set<string>();
  const compilers = new Map<MarkdownElementKind, AnyMarkdownFeatureDefinition>();
  const inlineWidgets = new Map<InlineAtomKind, AnyMarkdownFeatureDefinition>();
  const blockWidgets = new Map<BlockEmbedKind, AnyMarkdownFeatureDefinition>();
  // Unlike the three maps above, this one allows several features for one name, since a claim on a
  // node may be declined.
  const claimants = new Map<string, AnyMarkdownFeatureDefinition[]>();

  for (const feature of features) {
    const { id, semanticKinds, inlineWidgetKinds, blockWidgetKinds } = feature;
    if (ids.has(id)) throw new Error(`Duplicate Markdown feature id: ${id}`);
    ids.add(id);
    manifest.push(Object.freeze({ id, semanticKinds, inlineWidgetKinds, blockWidgetKinds }));
    // This check and the two like it below justify the `!` assertions in the lookups at the end:
    // whoever is registered for a kind has the function for it.
    if (semanticKinds.length > 0 && !feature.compile) {
      throw new Error(`Markdown feature ${id} owns semantics without a compiler`);
    }
    own(compilers, semanticKinds, feature, 'semantic compiler');
    if (inlineWidgetKinds.length > 0 && !feature.createInlineWidget) {
      throw new Error(`Markdown feature ${id} owns inline widgets without a factory`);
    }
    own(inlineWidgets, inlineWidgetKinds, feature, 'inline widget');
    if (blockWidgetKinds.length > 0 && !feature.createBlockWidget) {
      throw new Error(`Markdown feature ${id} owns block widgets without a factory`);
    }
    own(blockWidgets, blockWidgetKinds, feature, 'block widget');
    for (const name of feature.syntaxNodes ?? []) {
      // Appending keeps the order of the features, which `collectNode` follows.
      claimants.set(name, [...(claimants.get(name) ?? []), feature]);
    }
  }
  const inlineReaders = features.filter(({ collectInline }) => collectInline !== undefined);

  return Object.freeze({
    manifest: Object.freeze(manifest),
    parserExtensions: Object.freeze(features.flatMap(({ parserExtensions = [] }) => parserExtensions)),
    livePreviewExtensions: Object.freeze(
      features.flatMap(({ livePreviewExtensions = [] }) => livePreviewExtensions),
    ),
    syntaxNodes: new Set(claimants.keys()),
    // The first feature that returns an element wins and later ones aren't asked. With claimants A
    // and B, B sees the node only if A returns nothing; null means that nobody took it.
    collectNode(node, state) {
      for (const feature of claimants.get(node.name) ?? []) {
        const element = feature.collectNode?.(node, state);
        if (element) return element;
      }
      return null;
    },
    // Here there is no winner: the results of all readers are joined in the order of the features.
    collectInline: (container, state) =>
      inlineReaders.flatMap((feature) => feature.collectInline!(container, state)),
    // The kind finds the feature that declared it, a link the types can't express, hence `as
    // never`. Null for a kind without an owner lets the caller fall back to its own plans.
    compileElement: (element, context) =>
      compilers.get(element.kind)?.compile!(element as never, context) ?? null,
    createInlineWidget: (plan) =>
      inlineWidgets.get(plan.atom.kind)?.createInlineWidget!(plan as never) ?? null,
    createBlockWidget: (plan) => blockWidgets.get(plan.embed.kind)?.createBlockWidget!(plan as never) ?? null,
  } satisfies MarkdownFeatureComposition);
}

/**
 * Gives each kind exactly one owner. A second claim throws, even when one feature lists the same
 * kind twice, because the first pass has already entered it.
 */
function own<Kind>(
  owners: Map<Kind, AnyMarkdownFeatureDefinition>,
  kinds: readonly Kind[],
  feature: AnyMarkdownFeatureDefinition,
  capability: string,
): void {
  for (const kind of kinds) {
    if (owners.has(kind)) {
      throw new Error(`Duplicate Markdown ${capability} ${String(kind)} (feature ${feature.id})`);
    }
    owners.set(kind, feature);
  }
}
