/*
 * Shows a failure title and the error in place of children that throw while rendering, until the
 * reset key changes. A caught crash is first stored without a key, because
 * getDerivedStateFromError does not get the props; getDerivedStateFromProps then stamps it with
 * the current key.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { describeError } from '#shared/describe-error.ts';

interface EditorPaneCrashBoundaryProps {
  readonly failureTitle: string;
  /** Another one gives the document another try. */
  readonly resetKey: string | null;
  readonly children: ReactNode;
}

interface Crash {
  readonly error: unknown;
  readonly resetKey: string | null;
}

/** One document that fails takes no other along. */
export class EditorPaneCrashBoundary extends Component<
  EditorPaneCrashBoundaryProps,
  { readonly crash: Crash | null }
> {
  override state: { readonly crash: Crash | null } = { crash: null };

  static getDerivedStateFromError(error: unknown): { crash: Crash } {
    return { crash: { error, resetKey: null } };
  }

  static getDerivedStateFromProps(
    { resetKey }: EditorPaneCrashBoundaryProps,
    { crash }: { readonly crash: Crash | null },
  ): { crash: Crash | null } | null {
    if (!crash || crash.resetKey === resetKey) return null;
    // A crash caught under "a:1" takes that key and stays through further renders with it; "a:2"
    // clears it, and the children are rendered again.
    return { crash: crash.resetKey === null ? { ...crash, resetKey } : null };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo): void {
    console.error('Editor pane render failed:', error, componentStack);
  }

  override render(): ReactNode {
    const { crash } = this.state;
    if (!crash) return this.props.children;
    const { error } = crash;
    return (
      <div className="editor-crash-state" role="alert">
        <strong>{this.props.failureTitle}</strong>
        <span dir="ltr">{describeError(error)}</span>
      </div>
    );
  }
}
