import { memo, useId, type CSSProperties, type ReactNode, type Ref } from 'react';
import type { RelationshipLine, MapNode } from '../layout/map-scene.ts';
import type { LineBundle } from './line-bundles.ts';

interface MapLinesProps {
  readonly className: string;
  readonly unit: number;
  readonly bundles: readonly LineBundle[];
  /** From folders to their entries. */
  readonly branches: string;
  /** Nodes that are too far away or too many to be told apart. */
  readonly dots: readonly MapNode[];
  /** Gets an element for each bundle. */
  readonly linksRef: Ref<SVGGElement>;
}

/** All that is drawn as a few large shapes. Links lie below the lines from folders to their entries. */
export const MapLines = memo(
  ({ className, unit, bundles, branches, dots, linksRef }: MapLinesProps): ReactNode => (
    <svg className={`${className}-lines`} aria-hidden>
      <g transform={`scale(${unit})`}>
        <g ref={linksRef} className={`${className}-references`}>
          {bundles.map(({ key, strength, path }) => (
            <path key={key} style={{ '--relationship-strength': strength } as CSSProperties} d={path} />
          ))}
        </g>
        <path className={`${className}-hierarchy`} d={branches} />
        <path
          className="folder-relationship-dots"
          d={dots.map(({ x, y }) => `M ${Math.round(x)} ${Math.round(y)} h 0`).join(' ')}
        />
      </g>
    </svg>
  ),
);

interface FocusedLinesProps {
  readonly className: string;
  readonly unit: number;
  readonly links: readonly RelationshipLine[];
  /** From its folder, and to its entries. */
  readonly branches: string;
}

/** Those of the node under the pointer, each with its arrows. */
export function FocusedLines({ className, unit, links, branches }: FocusedLinesProps): ReactNode {
  const markerId = `context-map-reference-arrow-${useId().replaceAll(':', '')}`;
  return (
    <svg
      className={`${className}-lines`}
      data-focused="true"
      style={{ '--relationship-arrow': `url(#${markerId})` } as CSSProperties}
      aria-hidden
    >
      <ContextMapReferenceArrowMarker id={markerId} size={8 / unit} />
      <g transform={`scale(${unit})`}>
        <path className={`${className}-hierarchy`} d={branches} />
        <g className={`${className}-references`}>
          {links.map(({ sourceId, targetId, isTwoWay, strength, path }) => (
            <path
              key={`${sourceId}:${targetId}`}
              data-bidirectional={isTwoWay || undefined}
              style={{ '--relationship-strength': strength } as CSSProperties}
              d={path}
            />
          ))}
        </g>
      </g>
    </svg>
  );
}

interface ReferenceArrowProps {
  readonly id: string;
  readonly size: number;
}

/** Its tip is where the line ends; at the beginning of a line it points backwards. */
function ContextMapReferenceArrowMarker({ id, size }: ReferenceArrowProps): ReactNode {
  return (
    <defs>
      <marker
        id={id}
        viewBox="0 0 8 8"
        markerWidth={size}
        markerHeight={size}
        refX={7}
        refY={4}
        orient="auto-start-reverse"
        markerUnits="userSpaceOnUse"
      >
        <path className="folder-relationship-reference-arrow" d="M 0.75 0.75 L 7 4 L 0.75 7.25 Z" />
      </marker>
    </defs>
  );
}
