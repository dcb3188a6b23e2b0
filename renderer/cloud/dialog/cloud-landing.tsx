import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import './cloud-landing.css';

interface CloudLandingProps {
  readonly title: string;
  /** What happens next, or why something cannot be shown. */
  readonly detail: ReactNode;
  /** What it is about, for the drawing beside it. */
  readonly icon?: LucideIcon | undefined;
  /** Buttons, and what stands below them. */
  readonly children?: ReactNode;
}

/** Fills the dialog where there is nothing to show yet, and leads on from there. */
export function CloudLanding({ title, detail, icon, children }: CloudLandingProps): ReactNode {
  return (
    <section className="cloud-landing" data-mv-scrollbar="content">
      <div>
        <h2 dir="auto">{title}</h2>
        <p dir="auto">{detail}</p>
        {children}
      </div>
      <CloudArt icon={icon} />
    </section>
  );
}

function CloudArt({ icon: Icon }: Pick<CloudLandingProps, 'icon'>): ReactNode {
  return (
    <svg
      width={176}
      height={152}
      viewBox="0 -20 176 152"
      fill="none"
      stroke="currentColor"
      strokeWidth={1.5}
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden
    >
      <path
        d="M52 74h72a24 24 0 0 0 3-47.8A36 36 0 0 0 58 22a26.5 26.5 0 0 0-6 52z"
        fill="var(--mv-control)"
      />
      {Icon && <Icon x={75} y={29} size={26} strokeWidth={1.5} />}
      <path d="M88 74v18" />
      <path d="M56 92h18l6 6h40v26H56z" fill="var(--mv-surface-overlay)" />
    </svg>
  );
}
