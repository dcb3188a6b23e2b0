import { useEffect, useMemo, useRef } from 'react';
import { dispatchTypographyChange } from '../typography-changes.ts';
import { resolveTypography, type ResolvedTypography } from './resolve-typography.ts';
import type { TypographyPreferences } from './typography-preferences.ts';

/** Also announces every change, and once more when the new fonts have loaded, for code that measures text. */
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

/** Returns a function that cancels it. */
function announceTypography(generation: number, families: ReadonlySet<string>): () => void {
  let superseded = false;
  let frame = requestAnimationFrame(() => {
    dispatchTypographyChange(document, { generation, phase: 'applied' });
    void announceLoaded();
  });

  async function announceLoaded(): Promise<void> {
    const fonts = document.fonts as FontFaceSet | undefined;
    // A font that fails to load is replaced by another one, which is fine too.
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
