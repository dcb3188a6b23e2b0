/*
 * Shows a message in place of its children once rendering them has thrown, and logs the error. The
 * failure lives in the state together with the key under which it happened, and a new key clears
 * it.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { describeError } from '#shared/describe-error.ts';

interface EditorPaneCrashBoundaryProps {
  readonly failureTitle: string;
  /** A change renders the document again. */
  readonly resetKey: string;
  readonly onCrash?: (() => void) | undefined;
  readonly children: ReactNode;
}

interface EditorPaneCrashBoundaryState {
  readonly resetKey: string;
  /**
   * The error is wrapped in an object because anything can be thrown, even null, and a bare null
   * would look like no crash.
   */
  readonly crash: { readonly error: unknown } | null;
}

/** Keeps the failure of one document away from the other panes. */
export class EditorPaneCrashBoundary extends Component<
  EditorPaneCrashBoundaryProps,
  EditorPaneCrashBoundaryState
> {
  override state: EditorPaneCrashBoundaryState = { resetKey: this.props.resetKey, crash: null };

  static getDerivedStateFromProps(
    { resetKey }: EditorPaneCrashBoundaryProps,
    state: EditorPaneCrashBoundaryState,
  ): EditorPaneCrashBoundaryState | null {
    // React calls this before every render, also the one after a failure. Returning null for an
    // equal key is what keeps the message in place.
    return resetKey === state.resetKey ? null : { resetKey, crash: null };
  }

  static getDerivedStateFromError(error: unknown): Partial<EditorPaneCrashBoundaryState> {
    return { crash: { error } };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo): void {
    console.error('Editor pane render failed:', error, componentStack);
    // Runs only after the message has been committed, so the callback may have side effects.
    this.props.onCrash?.();
  }

  override render(): ReactNode {
    const { crash } = this.state;
    if (!crash) return this.props.children;
    return (
      <div className="editor-crash-state" role="alert">
        <strong>{this.props.failureTitle}</strong>
        <span dir="ltr">{describeError(crash.error)}</span>
      </div>
    );
  }
}
