import { Facet, type EditorState, type Extension } from '@codemirror/state';
import type { WidgetType } from '@codemirror/view';
import type { SyntaxNode, SyntaxNodeRef } from '@lezer/common';
import type { MarkdownConfig } from '@lezer/markdown';
import type { MarkdownElement, MarkdownElementKind, MarkdownElementOf } from './elements.ts';
import type {
  BlockEmbedKind,
  InlineAtomKind,
  MarkdownBlockAtomPlan,
  MarkdownElementPlan,
  MarkdownInlineAtomPlan,
} from './plans.ts';
import type { MarkdownDocumentProfile } from './render-budget.ts';

/*
 * What a feature such as tables or diagrams brings to the editor. The editor knows features only through this contract;
 * features know neither each other nor the editor.
 *
 *     syntax tree ──collect──> elements ──compile──> plans ──create widget──> what is shown
 */

export interface MarkdownFeatureCompileContext {
  readonly documentProfile: MarkdownDocumentProfile;
}

export interface MarkdownFeatureDefinition<
  Semantic extends MarkdownElementKind = never,
  Atom extends InlineAtomKind = never,
  Embed extends BlockEmbedKind = never,
> {
  readonly id: string;
  /** The elements whose plans this feature makes. */
  readonly semanticKinds: readonly Semantic[];
  readonly inlineWidgetKinds: readonly Atom[];
  readonly blockWidgetKinds: readonly Embed[];
  readonly parserExtensions?: readonly MarkdownConfig[];
  readonly livePreviewExtensions?: readonly Extension[];
  /** The syntax nodes that `collectNode` is asked about. */
  readonly syntaxNodes?: readonly string[];
  /** Claims a node, so that nothing inside is an element of its own. Null leaves it to others. */
  collectNode?(node: SyntaxNode, state: EditorState): MarkdownElementOf<Semantic> | null;
  /**
   * Reads a paragraph or a heading as a whole, such as tags that belong together. The node of the container costs more than
   * a look into its text.
   */
  collectInline?(container: SyntaxNodeRef, state: EditorState): readonly MarkdownElementOf<Semantic>[];
  /** Source for whatever cannot be drawn. */
  compile?(element: MarkdownElementOf<Semantic>, context: MarkdownFeatureCompileContext): MarkdownElementPlan;
  createInlineWidget?(plan: MarkdownInlineAtomPlan<Atom>): WidgetType;
  createBlockWidget?(plan: MarkdownBlockAtomPlan<Embed>): WidgetType;
}

/** A feature whose kinds are no longer told apart: each of its hooks gets only what the feature owns. */
export type AnyMarkdownFeatureDefinition = MarkdownFeatureDefinition<any, any, any>; // oxlint-disable-line typescript/no-explicit-any

export function defineMarkdownFeature<
  Semantic extends MarkdownElementKind = never,
  Atom extends InlineAtomKind = never,
  Embed extends BlockEmbedKind = never,
>(definition: MarkdownFeatureDefinition<Semantic, Atom, Embed>): AnyMarkdownFeatureDefinition {
  return definition;
}

export interface MarkdownFeatureManifestEntry {
  readonly id: string;
  readonly semanticKinds: readonly MarkdownElementKind[];
  readonly inlineWidgetKinds: readonly InlineAtomKind[];
  readonly blockWidgetKinds: readonly BlockEmbedKind[];
}

/** All features of a dialect as one. */
export interface MarkdownFeatureComposition {
  readonly manifest: readonly MarkdownFeatureManifestEntry[];
  readonly parserExtensions: readonly MarkdownConfig[];
  readonly livePreviewExtensions: readonly Extension[];
  /** All that some feature may claim. */
  readonly syntaxNodes: ReadonlySet<string>;
  collectNode(node: SyntaxNode, state: EditorState): MarkdownElement | null;
  collectInline(container: SyntaxNodeRef, state: EditorState): readonly MarkdownElement[];
  /** Null for an element that no feature owns. */
  compileElement(
    element: MarkdownElement,
    context: MarkdownFeatureCompileContext,
  ): MarkdownElementPlan | null;
  createInlineWidget(plan: MarkdownInlineAtomPlan): WidgetType | null;
  createBlockWidget(plan: MarkdownBlockAtomPlan): WidgetType | null;
}

/** The features of an editor; the last provider counts. */
export const markdownFeatureCompositionFacet = Facet.define<
  MarkdownFeatureComposition,
  MarkdownFeatureComposition | null
>({ combine: (compositions) => compositions.at(-1) ?? null });
