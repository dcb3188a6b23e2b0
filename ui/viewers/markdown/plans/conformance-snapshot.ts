/*
 * Reads the plans of a whole document into a sorted snapshot and then decides for a given surface
 * what becomes of each entry. The snapshot is taken once from the editor state and holds no
 * reference to it, so it can be projected onto several surfaces without parsing again. Projection
 * copies the entries and adds a disposition; it leaves out none.
 */
import type { EditorState } from '@codemirror/state';
import type { MarkdownDialectId } from '../../markdown-workspace.ts';
import { markdownDialectFacet } from '../contract/dialect.ts';
import type { MarkdownElementKind, SourceRange } from '../contract/elements.ts';
import type { MarkdownElementPlan } from '../contract/plans.ts';
import { getMarkdownPlansInRange } from './plans-in-range.ts';

/*
 * What a document means, as plain data. Whoever shows, exports or indexes it reads that here instead of the syntax, and
 * may show less of it, but never more.
 */

export interface MarkdownConformanceEntry extends SourceRange {
  readonly kind: MarkdownElementKind;
  readonly presentation: MarkdownElementPlan['presentation'];
  /**
   * Only the codes are kept; the messages of the diagnostics are dropped.
   */
  readonly diagnosticCodes: readonly string[];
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

export function getMarkdownConformanceSnapshot(state: EditorState): MarkdownConformanceSnapshot {
  const { length } = state.doc;
  // The range comes from the plan, not the element, as a plan may cover less: that of a task
  // covers its checkbox.
  const entries = getMarkdownPlansInRange(state, 0, length).map(({ element, plan }) => ({
    kind: element.kind,
    from: plan.sourceRange.from,
    to: plan.sourceRange.to,
    presentation: plan.presentation,
    diagnosticCodes: plan.diagnostics.map(({ code }) => code),
  }));
  return {
    dialect: state.facet(markdownDialectFacet),
    sourceLength: length,
    entries: entries.toSorted((one, other) => one.from - other.from || one.to - other.to),
  };
}

export function projectMarkdownConformanceSurface(
  { entries }: MarkdownConformanceSnapshot,
  surface: MarkdownConformanceSurface,
): readonly MarkdownSurfaceConformanceEntry[] {
  return entries.map((entry) => ({ ...entry, disposition: getSurfaceDisposition(entry, surface) }));
}

/**
 * The order of the checks matters. Visible source is settled first, so no surface can draw what
 * the editor leaves as source. After that a `blockAtom` gives `semantic-only` for the index,
 * `preserve-source` for an export or a fragment, and `render` for both live surfaces.
 */
function getSurfaceDisposition(
  { presentation }: MarkdownConformanceEntry,
  surface: MarkdownConformanceSurface,
): MarkdownSurfaceConformanceEntry['disposition'] {
  if (presentation === 'visibleSource') return 'preserve-source';
  if (surface === 'index') return 'semantic-only';
  const isSource = surface === 'export' || (surface === 'fragment' && presentation === 'blockAtom');
  return isSource ? 'preserve-source' : 'render';
}
