/*
 * Shows the current scale as a percentage between buttons that step it down and up, and one that
 * fits the page to the pane. It keeps no state: each press hands the wanted zoom to `onZoom`.
 */
import { MoveHorizontal, ZoomIn, ZoomOut } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { ToolButton } from '../../../kit/controls/button.tsx';
import {
  MAX_WORD_PREVIEW_SCALE,
  MIN_WORD_PREVIEW_SCALE,
  stepWordPreviewScale,
  type WordPreviewZoom,
} from './word-zoom.ts';

interface WordZoomControlsProps {
  readonly zoom: WordPreviewZoom;
  /** What the zoom has come to. */
  readonly scale: number;
  readonly onZoom: (zoom: WordPreviewZoom) => void;
}

/**
 * Steps start from `scale`, since `zoom` may be 'fit', which is no number. Fitted at 0.83, the
 * buttons lead to 0.8 and 0.9; fitted at 0.3, smaller is disabled and larger leads to 0.5.
 */
export function WordZoomControls({ zoom, scale, onZoom }: WordZoomControlsProps): ReactNode {
  const { t, formatNumber } = useLocalization();
  return (
    <div className="office-zoom" role="group" aria-label={t('editor.office.wordZoom')}>
      <ToolButton
        icon={ZoomOut}
        label={t('editor.office.zoomOut')}
        disabled={scale <= MIN_WORD_PREVIEW_SCALE}
        onClick={() => onZoom(stepWordPreviewScale(scale, -1))}
      />
      <output>{formatNumber(Math.round(scale * 100) / 100, { style: 'percent' })}</output>
      <ToolButton
        icon={ZoomIn}
        label={t('editor.office.zoomIn')}
        disabled={scale >= MAX_WORD_PREVIEW_SCALE}
        onClick={() => onZoom(stepWordPreviewScale(scale, 1))}
      />
      <ToolButton
        icon={MoveHorizontal}
        label={t('editor.office.fitWidth')}
        aria-pressed={zoom === 'fit'}
        onClick={() => onZoom('fit')}
      />
    </div>
  );
}
