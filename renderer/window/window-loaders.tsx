import type { ComponentProps, ReactNode } from 'react';
import { InlineLoading, PulseGridLoader } from '#ui/kit/controls/loading-indicator.tsx';
import './window-loaders.css';

interface WindowScreenLoaderProps extends ComponentProps<typeof PulseGridLoader> {
  /** Shown below the loader. */
  readonly label?: string;
}

/** Fills the window while nothing else can be shown. */
export function WindowScreenLoader({
  label,
  ariaLabel = label,
  ...look
}: WindowScreenLoaderProps): ReactNode {
  return (
    <div className="window-screen-loader">
      <PulseGridLoader {...look} ariaLabel={ariaLabel} />
      {label !== undefined && <span>{label}</span>}
    </div>
  );
}

/** Stands in a list or a button for what it waits for. */
export function WindowInlineLoading(props: ComponentProps<typeof InlineLoading>): ReactNode {
  return <InlineLoading {...props} indicator="dots" />;
}
