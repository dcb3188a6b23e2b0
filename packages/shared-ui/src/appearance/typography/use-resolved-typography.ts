import { useEffect, useMemo, useRef } from 'react';
import { dispatchTypographyChange } from '../typography-changes.ts';
import { resolveTypography, type ResolvedTypography } from './resolve-typography.ts';
import type { TypographyPreferences } from './typography-preferences.ts';

/** The typography in force. Whoever measures text is told when it changes, and again when its fonts have loaded. */
export function useResolvedTypography(
  preferences: TypographyPreferences,
  locale: string,
): ResolvedTypography {
  const typography = useMemo(() => resolveTypography(preferences), [preferences]);
  const { ui, content, code, terminal, editorContentOverride, scale } = typography;
  const fonts = [ui, content, code, terminal, editorContentOverride];
  const look = JSON.stringify([fonts.map((font) => font?.family), scale, locale]);
  const generation = useRef(0);
  useEffect(() => {
    generation.current += 1;
    const [families] = JSON.parse(look) as [(string | null)[]];
    return announceTypography(generation.current, new Set(families.filter((family) => family !== null)));
  }, [look]);
  return typography;
}

/** Returns what silences the rest of the announcement. */
function announceTypography(generation: number, families: ReadonlySet<string>): () => void {
  let superseded = false;
  let frame = requestAnimationFrame(() => {
    dispatchTypographyChange(document, { generation, phase: 'applied' });
    void announceLoaded();
  });

  async function announceLoaded(): Promise<void> {
    const fonts = document.fonts as FontFaceSet | undefined;
    // A font that does not load leaves another one in its place, which counts as well.
    if (fonts) await Promise.allSettled([...families].map((family) => fonts.load(`16px ${family}`)));
    await fonts?.ready;
    if (superseded) return;
    frame = requestAnimationFrame(() => dispatchTypographyChange(document, { generation, phase: 'ready' }));
  }

  return () => {
    superseded = true;
    cancelAnimationFrame(frame);
  };
}
