/*
 * Turns one parsed markdown element into a plan that says how it is presented. Features are asked
 * first, then the built-in marks, then the escape, rule and task cases, and whatever remains
 * becomes visible source. The plans are plain data with ranges, layout hints and capabilities, and
 * nothing is drawn here.
 */
import type { MarkdownElement, MarkdownElementOf, MarkdownPlainElement } from '../contract/elements.ts';
import type { MarkdownFeatureCompileContext, MarkdownFeatureComposition } from '../contract/feature.ts';
import {
  BLOCK_EMBED_CAPABILITIES,
  NO_DIAGNOSTICS,
  rangeOf,
  visibleSourcePlan,
  type MarkdownElementPlan,
  type TypedContentMark,
} from '../contract/plans.ts';
import { createMarkdownBlockComplexity, MARKDOWN_RICH_BLOCK_EXECUTION } from '../contract/render-budget.ts';

/** What the editor shows by itself; all other kinds belong to features. */
const MARKS: ReadonlyMap<MarkdownElement['kind'], TypedContentMark> = new Map(
  Object.entries({
    strong: 'cm-md-syntax-strong',
    emphasis: 'cm-md-syntax-emphasis',
    strike: 'cm-md-syntax-strikethrough',
    inlineCode: 'cm-md-syntax-monospace',
    link: 'cm-md-link-label',
    wikiLink: 'cm-md-wiki-link-label',
  } as const).map(([name, className]) => {
    // `Object.entries` widens the keys to `string`; the cast restores the kinds written above.
    const kind = name as TypedContentMark['kind'] & MarkdownElement['kind'];
    // Frozen because all plans of a kind share this one object.
    return [kind, Object.freeze({ kind, className, attributes: {} })];
  }),
);

const RULE_HEIGHT = 37;

/** Never fails: what cannot be drawn stays source. */
export function compileMarkdownElementPlan(
  element: MarkdownElement,
  features: MarkdownFeatureComposition | null,
  context: MarkdownFeatureCompileContext,
): MarkdownElementPlan {
  // A plan from a feature wins even over a built-in mark. Without a composition, or when it
  // returns null, the cases below decide.
  const featurePlan = features?.compileElement(element, context);
  if (featurePlan) return featurePlan;
  const mark = MARKS.get(element.kind);
  if (mark) return markPlan(element, mark);
  if (element.kind === 'escape') return escapePlan(element);
  if (element.kind === 'rule') return rulePlan(element);
  if (element.kind === 'task') return taskPlan(element);
  return visibleSourcePlan(element);
}

function markPlan(element: MarkdownElement, mark: TypedContentMark): MarkdownElementPlan {
  const { contentRange, markerRanges } = element;
  // A mark needs at least one character to cover. Content from 5 to 5 would leave nothing to see
  // once its markers were hidden, so a `strong` stays source with the code `strong.empty-content`.
  if (!contentRange || contentRange.from >= contentRange.to) {
    const { kind } = mark;
    const reason = { code: `${kind}.empty-content`, message: `${kind} content range is empty` };
    return visibleSourcePlan(element, [reason]);
  }
  return {
    presentation: 'inlineMark',
    sourceRange: element,
    diagnostics: NO_DIAGNOSTICS,
    contentRange,
    markerRanges,
    mark,
    capabilities: { reveal: true, atomic: true, deleteUnits: markerRanges },
  };
}

/**
 * The whole escape is one atom, backslash and character together, so `\*` is deleted as a unit of
 * two characters.
 */
function escapePlan(element: MarkdownPlainElement): MarkdownElementPlan {
  return {
    presentation: 'inlineAtom',
    sourceRange: rangeOf(element),
    diagnostics: [],
    atom: { kind: 'escape' },
    layout: { lineBreaks: 0 },
    capabilities: {
      reveal: false,
      atomic: true,
      deleteUnits: [rangeOf(element)], // else the letter that one sees would stay
      expand: false,
    },
  };
}

/**
 * The complexity is constant except for the length of the source: a `---` from 11 to 14 counts 3.
 */
function rulePlan(element: MarkdownPlainElement): MarkdownElementPlan {
  return {
    presentation: 'blockAtom',
    sourceRange: rangeOf(element),
    diagnostics: [],
    embed: { kind: 'horizontalRule' },
    complexity: createMarkdownBlockComplexity('', {
      sourceBytes: element.to - element.from,
      logicalItems: 1,
      estimatedDomNodes: 1,
      nestingDepth: 1,
      assetCount: 0,
    }),
    execution: MARKDOWN_RICH_BLOCK_EXECUTION,
    layout: { estimatedHeight: RULE_HEIGHT },
    capabilities: BLOCK_EMBED_CAPABILITIES,
  };
}

/** The plan stands for the checkbox alone, not for its line. */
function taskPlan(element: MarkdownElementOf<'task'>): MarkdownElementPlan {
  // The second marker range is taken for the checkbox. An element with fewer than two falls back
  // to its whole range, and then the atom and its delete unit cover all of it.
  const sourceRange = rangeOf(element.markerRanges[1] ?? element);
  return {
    presentation: 'inlineAtom',
    sourceRange,
    diagnostics: [],
    atom: { kind: 'taskCheckbox', checked: element.blockData.checked },
    layout: { lineBreaks: 0 },
    capabilities: { reveal: false, atomic: true, deleteUnits: [rangeOf(sourceRange)], expand: false },
  };
}
