/*
 * Catches an error thrown while its children render, logs it with the component stack, and renders
 * `ApplicationFailure` instead. Nothing here sets `failed` back, so the children return only after
 * a reload or a new mount.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { ApplicationFailure, type ApplicationFailureTexts } from './application-failure.tsx';

interface ApplicationRenderBoundaryProps extends ApplicationFailureTexts {
  readonly children: ReactNode;
}

/** When the shell fails to render, shows a message in its place instead of an empty window. */
export class ApplicationRenderBoundary extends Component<
  ApplicationRenderBoundaryProps,
  { readonly failed: boolean }
> {
  override state = { failed: false };

  static getDerivedStateFromError(): { readonly failed: boolean } {
    return { failed: true };
  }

  override componentDidCatch(error: Error, { componentStack }: ErrorInfo): void {
    console.error('MarroVek application render failed', error, componentStack);
  }

  override render(): ReactNode {
    // What remains without the children is exactly the texts of the message.
    const { children, ...texts } = this.props;
    return this.state.failed ? <ApplicationFailure {...texts} /> : children;
  }
}
