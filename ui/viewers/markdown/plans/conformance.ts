import { syntaxTree } from '@codemirror/language';
import type { EditorState } from '@codemirror/state';
import type { MarkdownDialectId } from '../../markdown-workspace.ts';
import { markdownDialectFacet } from '../contract/dialect.ts';
import type { MarkdownElementKind } from '../contract/elements.ts';
import type { MarkdownElementPlan } from '../contract/plans.ts';
import { getMarkdownPlansInRange, type IndexedMarkdownPlan } from './plans-in-range.ts';

/*
 * How a document is presented, as plain data: for whoever shows, exports or indexes it elsewhere. All of them take kinds
 * and ranges from here, and none of them draws what is source in the editor.
 */

type HtmlProfile = 'safe-block' | 'safe-block-with-media' | 'external-web-embed';

export interface MarkdownConformanceEntry {
  readonly kind: MarkdownElementKind;
  readonly from: number;
  readonly to: number;
  readonly presentation: MarkdownElementPlan['presentation'];
  readonly diagnosticCodes: readonly string[];
  /** Of a block of HTML that is drawn. */
  readonly htmlProfile: HtmlProfile | null;
}

export interface MarkdownConformanceSnapshot {
  readonly dialect: MarkdownDialectId;
  /** In UTF-16 units. */
  readonly sourceLength: number;
  readonly entries: readonly MarkdownConformanceEntry[];
}

export type MarkdownConformanceSurface = 'live-editable' | 'live-read-only' | 'fragment' | 'export' | 'index';

export interface MarkdownSurfaceConformanceEntry extends MarkdownConformanceEntry {
  readonly disposition: 'render' | 'preserve-source' | 'semantic-only';
}

/**
 * As far as the text has been read.
 *
 * @public for exports and other views
 */
export function getMarkdownConformanceSnapshot(state: EditorState): MarkdownConformanceSnapshot {
  return {
    dialect: state.facet(markdownDialectFacet),
    sourceLength: state.doc.length,
    entries: getMarkdownPlansInRange(state, 0, syntaxTree(state).length).map(describe),
  };
}

function describe(indexed: IndexedMarkdownPlan): MarkdownConformanceEntry {
  const { element, plan } = indexed;
  const { from, to } = plan.sourceRange;
  return {
    kind: element.kind,
    from,
    to,
    presentation: plan.presentation,
    diagnosticCodes: plan.diagnostics.map(({ code }) => code),
    htmlProfile: readHtmlProfile(indexed),
  };
}

function readHtmlProfile({ element, plan }: IndexedMarkdownPlan): HtmlProfile | null {
  if (plan.presentation !== 'blockAtom') return null;
  if (element.kind === 'webEmbed') return 'external-web-embed';
  if (element.kind !== 'htmlBlock') return null;
  return element.blockData.metrics.assetCount > 0 ? 'safe-block-with-media' : 'safe-block';
}

/** @public for exports and other views */
export function projectMarkdownConformanceSurface(
  { entries }: MarkdownConformanceSnapshot,
  surface: MarkdownConformanceSurface,
): readonly MarkdownSurfaceConformanceEntry[] {
  return entries.map((entry) => ({ ...entry, disposition: getDisposition(entry, surface) }));
}

function getDisposition(
  { presentation }: MarkdownConformanceEntry,
  surface: MarkdownConformanceSurface,
): MarkdownSurfaceConformanceEntry['disposition'] {
  if (presentation === 'visibleSource') return 'preserve-source';
  if (surface === 'index') return 'semantic-only';
  const isSource = surface === 'export' || (surface === 'fragment' && presentation === 'blockAtom');
  return isSource ? 'preserve-source' : 'render';
}
