/*
 * Asks the desktop side for the edits of the latest turn and hands the answer to a card. An effect
 * asks again when the bridge, the folder, the turn or its end changes, and stores the answer
 * together with the turn it was asked for. Rendering compares that turn with the current one, so
 * the card waits for the end of the turn and for an answer that holds a request.
 */
import { useEffect, useState, type ReactNode } from 'react';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import type { AiEditRequest } from '#shared/files/ai-edits/ai-edit-records.ts';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import { activeDocument } from '../../files/active-document.ts';
import { AiResponseChangesCard } from './ai-response-changes-card.tsx';

interface AiResponseChangesProps {
  readonly desktop: Pick<DesktopBridge, 'reviewTurnEdits'>;
  readonly rootPath: string;
  /** Of the latest turn; null as long as nothing was said. */
  readonly turnId: string | null;
  readonly isOver: boolean;
  readonly onOpenDocument: (rootPath: string, path: string) => void;
}

/** What was changed in the files for an answer. The list would jump about while the agent still writes. */
export function AiResponseChanges({
  desktop,
  rootPath,
  turnId,
  isOver,
  onOpenDocument,
}: AiResponseChangesProps): ReactNode {
  const active = useStoreState(activeDocument);
  const [review, setReview] = useState<{ readonly turnId: string; readonly request: AiEditRequest | null }>();

  useEffect(() => {
    if (turnId === null) return undefined;
    // Set by the cleanup, so that an answer to an earlier question cannot replace that to a later
    // one.
    let isLeft = false;
    desktop.reviewTurnEdits({ rootPath, turnId, isOver }).then(
      (request) => {
        if (!isLeft) setReview({ turnId, request });
      },
      (error: unknown) => console.warn('Unable to review the edits of a turn:', error),
    );
    return () => void (isLeft = true);
  }, [desktop, rootPath, turnId, isOver]);

  // After a change of turn the old review is still in the state; without this comparison its edits
  // would stand under the new turn until the next answer.
  const isCurrent = isOver && review?.turnId === turnId;
  return (
    isCurrent &&
    review.request && (
      <AiResponseChangesCard
        request={review.request}
        activePath={active.rootPath === rootPath ? active.path : null}
        onOpenFile={(path) => onOpenDocument(rootPath, path)}
      />
    )
  );
}
