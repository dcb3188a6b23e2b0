import { useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { EmptyState } from '../../../kit/controls/empty-state.tsx';
import type { PresentationText } from '../read-slide-texts.ts';
import { SlideRail, SlideStage } from './slide-navigation.tsx';

interface PresentationTextPreviewProps extends PresentationText {
  /** Why there is only text. */
  readonly reason: string;
}

/** What is written on the slides of a presentation that can't be drawn. */
export function PresentationTextPreview({
  slides,
  truncatedSlideCount,
  reason,
}: PresentationTextPreviewProps): ReactNode {
  const { t } = useLocalization();
  const [wantedSlide, setWantedSlide] = useState(0);
  const activeSlide = Math.min(wantedSlide, slides.length - 1);
  const selection = { activeSlide, slideCount: slides.length, onSelect: setWantedSlide };
  const slide = slides[activeSlide];
  if (!slide) {
    return (
      <EmptyState title={t('editor.office.emptyPresentation')} description={t('editor.office.noSlideText')} />
    );
  }
  const nameOf = (index: number): string =>
    slides[index]!.title ?? t('editor.office.slideNumber', { number: slides[index]!.index });
  return (
    <>
      <p className="office-slide-note" role="note">
        {reason}
        {truncatedSlideCount > 0 && (
          <> {t('editor.office.omittedSlidesSafety', { count: truncatedSlideCount })}</>
        )}
      </p>
      <div className="office-slides">
        <SlideRail {...selection}>{(index) => <bdi>{nameOf(index)}</bdi>}</SlideRail>
        <SlideStage {...selection}>
          <article className="office-slide-text" data-mv-scrollbar="content">
            <h1 dir="auto">{nameOf(activeSlide)}</h1>
            {slide.lines.length === 0 ? (
              <p>{t('editor.office.noSlideReadableText')}</p>
            ) : (
              <ul>
                {slide.lines.map((line, index) => (
                  // oxlint-disable-next-line react/no-array-index-key -- the lines of one text
                  <li key={index} dir="auto">
                    {line}
                  </li>
                ))}
              </ul>
            )}
          </article>
        </SlideStage>
      </div>
    </>
  );
}
