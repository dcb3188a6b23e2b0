import { syntaxTree } from '@codemirror/language';
import type { EditorState, Text } from '@codemirror/state';
import type { Tree } from '@lezer/common';
import type { MarkdownElement, SourceRange } from '../contract/elements.ts';
import { markdownFeatureCompositionFacet, type MarkdownFeatureComposition } from '../contract/feature.ts';
import type { MarkdownElementPlan, MarkdownInlineAtomPlan } from '../contract/plans.ts';
import { getMarkdownDocumentProfile } from '../contract/render-budget.ts';
import { countMarkdownWork } from '../contract/work-counters.ts';
import { getMarkdownElementsInRange } from '../syntax/collect-elements.ts';
import { compileMarkdownElementPlan } from './compile-plan.ts';

/** An element and how it is shown. */
export interface IndexedMarkdownPlan {
  readonly element: MarkdownElement;
  readonly plan: MarkdownElementPlan;
}

interface Recent {
  readonly tree: Tree;
  readonly features: MarkdownFeatureComposition | null;
  readonly byRange: Map<string, readonly IndexedMarkdownPlan[]>;
}

/** One key press asks several times for the same line. */
const recent = new WeakMap<Text, Recent>();
/** Only a drawing of the whole text asks for more, and once. */
const MOST_REMEMBERED = 10_000;

/** All that overlaps or touches the range, in the order of the source; an element comes before those in it. */
export function getMarkdownPlansInRange(
  state: EditorState,
  from: number,
  to: number,
): readonly IndexedMarkdownPlan[] {
  const { byRange, features } = recallPlans(state);
  const key = `${from}:${to}`;
  const known = byRange.get(key);
  if (known) return known;
  const { length: sourceUnits, lines } = state.doc;
  const context = {
    documentProfile: getMarkdownDocumentProfile({ sourceUnits, lines }),
  };
  const plans = getMarkdownElementsInRange(state, from, to).map((element) => ({
    element,
    plan: compileMarkdownElementPlan(element, features, context),
  }));
  countMarkdownWork('plans compiled', plans.length);
  if (to - from <= MOST_REMEMBERED) byRange.set(key, plans);
  return plans;
}

function recallPlans(state: EditorState): Recent {
  const tree = syntaxTree(state);
  const features = state.facet(markdownFeatureCompositionFacet);
  const known = recent.get(state.doc);
  const isCurrent = known?.tree === tree && known.features === features;
  if (isCurrent) return known;
  const fresh = { tree, features, byRange: new Map() };
  recent.set(state.doc, fresh);
  return fresh;
}

/** What one Backspace or Delete takes away beside hidden markers. */
export function getCollapsedMarkerDeletionUnit(
  state: EditorState,
  caret: number,
  direction: 'backward' | 'forward',
): SourceRange | null {
  const isBackward = direction === 'backward';
  for (const { plan } of getMarkdownPlansInRange(state, caret, caret)) {
    const { sourceRange, capabilities } = plan;
    const edge = isBackward ? sourceRange.to : sourceRange.from;
    const unit = capabilities.deleteUnits.at(isBackward ? -1 : 0);
    if (unit && edge === caret) return unit;
  }
  return null;
}

/** The one that the selection covers exactly. */
export function getExpandableInlineAtomAtSelection(
  state: EditorState,
  from: number,
  to: number,
): MarkdownInlineAtomPlan | null {
  if (from === to) return null;
  for (const { plan } of getMarkdownPlansInRange(state, from, to)) {
    const { sourceRange } = plan;
    const isExpandable = plan.presentation === 'inlineAtom' && plan.capabilities.expand;
    if (isExpandable && sourceRange.from === from && sourceRange.to === to) return plan;
  }
  return null;
}
