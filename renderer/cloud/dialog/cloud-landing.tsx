import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { CLOUD_ACTIVATIONS } from './cloud-activation.tsx';
import './cloud-landing.css';
import type { CloudRouteId } from './cloud-page-props.ts';

interface CloudLandingProps {
  readonly title: string;
  /** What happens next, or why something cannot be shown. */
  readonly detail: ReactNode;
  /** The page in whose place it stands, for the drawing beside it. */
  readonly routeId?: CloudRouteId;
  /** In place of that: what stands in the way. */
  readonly icon?: LucideIcon;
  /** Buttons, and what stands below them. */
  readonly children?: ReactNode;
}

/** Fills the dialog where there is nothing to show yet, and leads on from there. */
export function CloudLanding({ title, detail, routeId, icon, children }: CloudLandingProps): ReactNode {
  return (
    <section className="cloud-landing" data-mv-scrollbar="content">
      <div>
        <h2 dir="auto">{title}</h2>
        <p dir="auto">{detail}</p>
        {children}
      </div>
      <CloudArt routeId={routeId} icon={icon} />
    </section>
  );
}

function CloudArt({
  routeId,
  icon: Icon,
}: {
  readonly [Name in 'routeId' | 'icon']: CloudLandingProps[Name] | undefined;
}): ReactNode {
  const { Art } = (routeId && CLOUD_ACTIVATIONS[routeId]) ?? {};
  return (
    <svg
      width={176}
      height={152}
      viewBox="0 0 176 152"
      fill="none"
      stroke="currentColor"
      strokeWidth={1.5}
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden
    >
      {Art ? (
        <Art />
      ) : (
        <g transform="translate(0 20)">
          <path
            d="M52 74h72a24 24 0 0 0 3-47.8A36 36 0 0 0 58 22a26.5 26.5 0 0 0-6 52z"
            fill="var(--mv-control)"
          />
          {Icon && <Icon x={75} y={29} size={26} strokeWidth={1.5} />}
          <path d="M88 74v18" />
          <path d="M56 92h18l6 6h40v26H56z" fill="var(--mv-surface-overlay)" />
        </g>
      )}
    </svg>
  );
}
