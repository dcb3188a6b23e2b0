import type { CSSProperties, ReactNode } from 'react';
import { MarkdownEditor } from './markdown-editor.tsx';

export interface MarkdownPresentationPreviewProps {
  readonly value: string;
  readonly ariaLabel: string;
  readonly style?: CSSProperties;
}

/** A sample for settings: the editor itself, so that it looks like every document. */
export function MarkdownPresentationPreview({
  value,
  ariaLabel,
  style,
}: MarkdownPresentationPreviewProps): ReactNode {
  return (
    <section className="markdown-presentation-preview" aria-label={ariaLabel} style={style}>
      <MarkdownEditor content={value} livePreview readOnly />
    </section>
  );
}
