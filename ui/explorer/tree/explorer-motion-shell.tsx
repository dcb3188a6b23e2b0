import { useLayoutEffect, useRef, type CSSProperties, type ReactNode, type RefObject } from 'react';
import { hasMotion } from '../../kit/has-motion.ts';
import { createExplorerMotionAnimation } from './explorer-motion-animation.ts';
import type { ExplorerRevealPhase, ExplorerRowMotionInstruction } from './explorer-motion-plan.ts';

interface Motion {
  /** Another one starts the motion anew. */
  readonly generation: number;
  readonly instruction?: ExplorerRowMotionInstruction | undefined;
  readonly exitPhase?: ExplorerRevealPhase | undefined;
}

/** Moves one row to its place; one that leaves is hidden bit by bit. */
export function ExplorerVirtualMotionShell({
  depth,
  children,
  ...motion
}: Motion & { readonly depth: number; readonly children: ReactNode }): ReactNode {
  const element = useRef<HTMLDivElement>(null);
  useExplorerElementMotion(element, motion);
  return (
    <div
      ref={element}
      className="explorer-tree-motion-shell"
      data-depth={depth}
      data-explorer-motion={motion.exitPhase ? 'exit' : motion.instruction?.kind}
      style={{ '--depth': depth } as CSSProperties}
    >
      {children}
    </div>
  );
}

/** Moves the content below the rows along with them. */
export function ExplorerListEndMotionShell({
  generation,
  offsetY,
  children,
}: {
  readonly generation: number;
  readonly offsetY: number;
  readonly children: ReactNode;
}): ReactNode {
  const element = useRef<HTMLDivElement>(null);
  const isMoved = offsetY !== 0;
  useExplorerElementMotion(element, {
    generation,
    instruction: isMoved ? { kind: 'move', offsetY } : undefined,
  });
  return (
    <div
      ref={element}
      className="explorer-tree-list-end-motion"
      data-explorer-motion={isMoved ? 'move' : undefined}
    >
      {children}
    </div>
  );
}

/** With reduced motion rows are in their places at once; the style sheet then hides those that leave. */
function useExplorerElementMotion(element: RefObject<HTMLElement | null>, motion: Motion): void {
  const description = JSON.stringify(motion);
  useLayoutEffect(() => {
    const definition = createExplorerMotionAnimation(JSON.parse(description));
    if (!definition || !hasMotion()) return;
    const animation = element.current?.animate?.(definition.keyframes, definition.options);
    return () => animation?.cancel();
  }, [element, description]);
}
