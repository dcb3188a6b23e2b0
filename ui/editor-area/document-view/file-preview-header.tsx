/*
 * Draws the line above a document from its node: icon, name, path, a badge for its status and
 * whatever actions the caller hands in.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { StatusBadge } from '../../kit/controls/status-badge.tsx';
import type { DocumentDataNode } from '../../core/data-node.ts';
import type { FileIconThemeId } from '../../kit/file-icons/file-icon-model.ts';
import { FilePreviewIcon } from '../../kit/file-icons/file-icons.tsx';
import './file-preview-header.css';

/**
 * There is no tone for "clean", so a status has to be checked against it before it is looked up
 * here. A new status needs an entry here and a text under shared-ui.status.
 */
const STATUS_TONE = { modified: 'warning', created: 'success', deleted: 'danger', moved: 'info' } as const;

/** Tells which document lies below, and what has happened to it since the last commit. */
export function FilePreviewHeader({
  node,
  fileIconTheme,
  actions,
}: {
  readonly node: DocumentDataNode;
  readonly fileIconTheme?: FileIconThemeId | undefined;
  readonly actions?: ReactNode;
}): ReactNode {
  const { t } = useLocalization();
  // A node without a status counts as clean and gets no badge.
  const { name, type, path, preview, children, status = 'clean' } = node;
  return (
    <header className="file-preview-header">
      <FilePreviewIcon
        name={name}
        type={type}
        size={36}
        snippet={preview}
        childrenCount={children?.length}
        theme={fileIconTheme}
      />
      <div className="file-preview-title">
        <h2 dir="auto">{name}</h2>
        <span dir="ltr">{path}</span>
      </div>
      {status !== 'clean' && (
        <StatusBadge tone={STATUS_TONE[status]}>{t(`shared-ui.status.${status}`)}</StatusBadge>
      )}
      {actions}
    </header>
  );
}
