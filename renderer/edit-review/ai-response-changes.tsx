import { useEffect, useEffectEvent, useState, type ReactNode } from 'react';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import type { AiEditRequest } from '#shared/edit-review/ai-edit-records.ts';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import { activeDocument } from '../files/active-document.ts';
import { AiResponseChangesCard } from './ai-response-changes-card.tsx';

interface AnsweredTurn {
  readonly rootPath: string;
  /** The latest one; null as long as nothing was said. */
  readonly turnId: string | null;
  readonly isOver: boolean;
  readonly endedAtMs: number | undefined;
  /** Files that are known to be changed by others meanwhile. */
  readonly listOthersEdits: () => readonly string[];
}

/**
 * What was changed in the files for an answer; null while the agent still writes, when the list would jump about. Whoever
 * shows it must ask all the time, in sight or not: what is changed after the end of the turn belongs to others.
 */
export function useTurnEdits(
  desktop: Pick<DesktopBridge, 'reviewTurnEdits'>,
  { rootPath, turnId, isOver, endedAtMs, listOthersEdits }: AnsweredTurn,
): AiEditRequest | null {
  const [review, setReview] = useState<{ readonly turnId: string; readonly request: AiEditRequest | null }>();

  const findOthersEdits = useEffectEvent(listOthersEdits);

  useEffect(() => {
    if (turnId === null) return undefined;
    let isLeft = false;
    const othersPaths = isOver ? findOthersEdits() : [];
    desktop.reviewTurnEdits({ rootPath, turnId, isOver, endedAtMs, othersPaths }).then(
      (request) => {
        if (!isLeft) setReview({ turnId, request });
      },
      (error: unknown) => console.warn('Unable to review the edits of a turn:', error),
    );
    return () => void (isLeft = true);
  }, [desktop, rootPath, turnId, isOver, endedAtMs]);

  return isOver && review?.turnId === turnId ? review.request : null;
}

interface AiResponseChangesProps {
  readonly request: AiEditRequest;
  readonly rootPath: string;
  readonly onOpenDocument: (rootPath: string, path: string) => void;
}

/** The list of them, which knows the document that is open. */
export function AiResponseChanges({ request, rootPath, onOpenDocument }: AiResponseChangesProps): ReactNode {
  const active = useStoreState(activeDocument);
  return (
    <AiResponseChangesCard
      request={request}
      activePath={active.rootPath === rootPath ? active.path : null}
      onOpenFile={(path) => onOpenDocument(rootPath, path)}
    />
  );
}
