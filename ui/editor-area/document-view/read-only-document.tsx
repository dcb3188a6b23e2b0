import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { ReadOnlyReason } from '#shared/files/workspace-file-records.ts';

/** Tells below a document why it can't be edited here, where that is its own fault. */
export function ReadOnlyDocument({
  reason,
  children,
}: {
  readonly reason: ReadOnlyReason | undefined;
  readonly children: ReactNode;
}): ReactNode {
  const { t } = useLocalization();
  if (reason === undefined) return children;
  return (
    <div className="editor-document-session-boundary">
      {children}
      <output className="editor-notice">
        <span>{t(`editor.readOnly.${reason}`)}</span>
      </output>
    </div>
  );
}
