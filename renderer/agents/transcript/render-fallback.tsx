/*
 * An error thrown while the children render swaps them for `fallback`. Nothing sets the flag back,
 * so only mounting anew, as with another `key`, tries again.
 */
import { Component, type ReactNode } from 'react';

interface RenderFallbackProps {
  readonly fallback: ReactNode;
  readonly children: ReactNode;
}

/** What cannot be drawn costs only its own place. */
export class RenderFallback extends Component<RenderFallbackProps> {
  override state = { hasFailed: false };

  static getDerivedStateFromError(): { readonly hasFailed: boolean } {
    return { hasFailed: true };
  }

  override render(): ReactNode {
    return this.state.hasFailed ? this.props.fallback : this.props.children;
  }
}
