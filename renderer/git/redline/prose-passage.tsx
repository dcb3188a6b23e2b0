import type { ComponentProps, ReactNode } from 'react';
import type { RedlineSegment } from './compare-words.ts';

interface ProsePassageProps extends ComponentProps<'p'> {
  readonly segments: readonly RedlineSegment[];
}

const ELEMENTS = { equal: 'span', add: 'ins', remove: 'del' } as const;

/** A text for people with its changes in it. */
export function ProsePassage({ segments, ...paragraph }: ProsePassageProps): ReactNode {
  return (
    <p dir="auto" {...paragraph}>
      {segments.map(({ kind, text }, index) => {
        const Part = ELEMENTS[kind];
        const isLast = index === segments.length - 1;
        return (
          <Part key={index}>
            {text}
            {isLast && text.endsWith('\n') && <br /> /* else the empty line is not drawn */}
          </Part>
        );
      })}
    </p>
  );
}
