/*
 * Computes edited copies of a flow for the viewer. Steps are named by id: findStep turns the id
 * into an index, and the exported functions build a new flow around a copied steps array, so the
 * flow passed in stays as it was. Steps that an edit does not touch keep their object identity,
 * which lets their rows skip drawing. Both ways of moving end in moveStep, which checks the range.
 */
import {
  createStepId,
  createZodirAdozStep,
  type ZodirAdozDocument,
  type ZodirAdozStep,
} from './flow-document.ts';

/* Each returns the same flow when there is nothing to change. */

export type StepDropPosition = 'before' | 'after';

export function changeStep(
  flow: ZodirAdozDocument,
  stepId: string,
  change: Partial<ZodirAdozStep>,
): ZodirAdozDocument {
  const index = findStep(flow, stepId);
  if (index < 0) return flow;
  return { ...flow, steps: flow.steps.with(index, { ...flow.steps[index]!, ...change }) };
}

export function duplicateStep(flow: ZodirAdozDocument, stepId: string): ZodirAdozDocument {
  const index = findStep(flow, stepId);
  if (index < 0) return flow;
  // The copy lands right behind its original and needs an id of its own, because steps are found
  // by id.
  return {
    ...flow,
    steps: flow.steps.toSpliced(index + 1, 0, { ...flow.steps[index]!, id: createStepId() }),
  };
}

/** The last one stays: a flow has at least one step. */
export function deleteStep(flow: ZodirAdozDocument, stepId: string): ZodirAdozDocument {
  const index = findStep(flow, stepId);
  if (index < 0 || flow.steps.length === 1) return flow;
  return { ...flow, steps: flow.steps.toSpliced(index, 1) };
}

/** For the agent of the last step. */
export function appendStep(flow: ZodirAdozDocument): ZodirAdozDocument {
  return { ...flow, steps: [...flow.steps, createZodirAdozStep(flow.steps.at(-1)?.agent)] };
}

export function moveStepBeside(
  flow: ZodirAdozDocument,
  stepId: string,
  targetId: string,
  position: StepDropPosition,
): ZodirAdozDocument {
  const [from, target] = [findStep(flow, stepId), findStep(flow, targetId)];
  if (from < 0 || target < 0 || from === target) return flow;
  // Taking the step out first shifts later targets down by one. In A B C, A dropped before C goes
  // to 2 - 1 + 0 = 1, giving B A C; C dropped after A goes to 0 - 0 + 1 = 1, giving A C B.
  return moveStep(flow, from, target - (from < target ? 1 : 0) + (position === 'after' ? 1 : 0));
}

export function moveStepBy(flow: ZodirAdozDocument, stepId: string, offset: -1 | 1): ZodirAdozDocument {
  const from = findStep(flow, stepId);
  return from < 0 ? flow : moveStep(flow, from, from + offset);
}

function moveStep(flow: ZodirAdozDocument, from: number, to: number): ZodirAdozDocument {
  const { steps } = flow;
  // Moving the first step up asks for -1, which toSpliced would count from the end.
  if (from === to || to < 0 || to >= steps.length) return flow;
  return { ...flow, steps: steps.toSpliced(from, 1).toSpliced(to, 0, steps[from]!) };
}

const findStep = ({ steps }: ZodirAdozDocument, stepId: string): number =>
  steps.findIndex(({ id }) => id === stepId);
