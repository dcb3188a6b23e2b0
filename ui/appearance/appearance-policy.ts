/*
 * Turns a root theme's rule for one setting into a frozen decision that keeps the user's request
 * beside the value in effect. The rule's mode picks the branch. Afterwards
 * `appearanceDecisionAllows` needs only that decision: it reads the status and the allowed values
 * and never looks at the rule again.
 */
import type { PageMessageId } from '#localization/message-ids.ts';

/** Whether a root theme lets the user change a setting. */
export type RootThemeSettingPolicy<Value> =
  | { readonly mode: 'force'; readonly value: Value; readonly reasonKey: PageMessageId }
  | { readonly mode: 'allow'; readonly values: readonly Value[]; readonly default?: Value }
  | { readonly mode: 'unavailable'; readonly reasonKey: PageMessageId }
  | { readonly mode: 'editable' };

/** What the user has asked for, what is shown, and why. */
export interface AppearancePolicyDecision<Value> {
  readonly requestedValue: Value;
  readonly effectiveValue: Value;
  readonly status: 'forced' | 'editable' | 'constrained' | 'unavailable';
  readonly source: 'user' | 'style';
  /**
   * Set only for the modes `force` and `unavailable`, whose policies carry the message.
   */
  readonly reasonKey?: PageMessageId;
  readonly allowedValues?: readonly Value[];
}

/** `fallback` is used when the policy names no value. */
export function resolveAppearancePolicyDecision<Value>(
  requestedValue: Value,
  policy: RootThemeSettingPolicy<Value>,
  fallback: Value,
): AppearancePolicyDecision<Value> {
  switch (policy.mode) {
    case 'force':
      return Object.freeze({
        requestedValue,
        effectiveValue: policy.value,
        status: 'forced',
        source: 'style',
        reasonKey: policy.reasonKey,
      });
    case 'allow': {
      // A copy, so that freezing it leaves the policy's own array alone and later changes to that
      // array do not reach the decision.
      const allowedValues = Object.freeze([...policy.values]);
      // With the values `a` and `b`, a request for `c` gives the policy's default, or `a` if there
      // is none; an empty list without a default ends at `fallback`. The request itself stays in
      // `requestedValue`.
      return Object.freeze(
        allowedValues.includes(requestedValue)
          ? {
              requestedValue,
              effectiveValue: requestedValue,
              status: 'editable',
              source: 'user',
              allowedValues,
            }
          : {
              requestedValue,
              effectiveValue: policy.default ?? allowedValues[0] ?? fallback,
              status: 'constrained',
              source: 'style',
              allowedValues,
            },
      );
    }
    case 'unavailable':
      return Object.freeze({
        requestedValue,
        effectiveValue: fallback,
        status: 'unavailable',
        source: 'style',
        reasonKey: policy.reasonKey,
      });
    case 'editable':
      return Object.freeze({ requestedValue, effectiveValue: fallback, status: 'editable', source: 'user' });
  }
}

/** The user has no choice. */
function isAppearanceDecisionLocked({ status }: AppearancePolicyDecision<unknown>): boolean {
  return status === 'forced' || status === 'unavailable';
}

export function appearanceDecisionAllows<Value>(
  decision: AppearancePolicyDecision<Value>,
  value: Value,
): boolean {
  // A constrained setting is not locked: the user may still pick from the list. Without a list, an
  // unlocked setting takes any value.
  return !isAppearanceDecisionLocked(decision) && (decision.allowedValues?.includes(value) ?? true);
}
