import type { ReactNode } from 'react';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import { AiResponseChangesCard } from './ai-response-changes-card.tsx';
import { useLatestAiEditRequest } from './use-latest-ai-edit-request.ts';

interface AiResponseChangesProps {
  readonly desktop: DesktopBridge;
  readonly rootPath: string;
  /** The list would jump about while the agent still writes. */
  readonly isAnswered: boolean;
}

/** What has changed in the files since a conversation began. */
export function AiResponseChanges({ desktop, rootPath, isAnswered }: AiResponseChangesProps): ReactNode {
  const request = useLatestAiEditRequest(desktop, rootPath);
  return isAnswered && request && <AiResponseChangesCard request={request} />;
}
