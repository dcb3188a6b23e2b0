/*
 * Shows a decorative cover and reports once, after a fixed time, that it is over.
 */
import { useEffect, useEffectEvent, type ReactNode } from 'react';
import { hasMotion } from '#ui/kit/has-motion.ts';

/**
 * The timer, not an animation event, ends the intro, so the fade should fit within these
 * milliseconds.
 */
const INTRO_MS = 900;
const REDUCED_MS = 220;

/** Covers the screen at first and fades away. */
export function HomeEmptyStateIntro({ onComplete }: { readonly onComplete: () => void }): ReactNode {
  // Lets the timer call the latest callback without restarting when the parent renders again.
  const complete = useEffectEvent(onComplete);
  useEffect(() => {
    const timer = setTimeout(() => complete(), hasMotion() ? INTRO_MS : REDUCED_MS);
    return () => clearTimeout(timer);
  }, []);
  return (
    <div className="onboarding-intro" data-onboarding-empty-state-intro aria-hidden>
      <div className="onboarding-intro-reveal" />
    </div>
  );
}
