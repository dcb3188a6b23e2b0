import { Component, type ErrorInfo, type ReactNode } from 'react';

interface ItemBoundaryProps {
  /** Another number has it tried again. */
  readonly attempt: number;
  /** Whoever turns to a tab that could not be drawn has it tried again, too. */
  readonly isVisible: boolean;
  readonly onFailure: (error: unknown) => void;
  readonly children: ReactNode;
}

interface ItemBoundaryState {
  readonly attempt: number;
  readonly isVisible: boolean;
  readonly hasFailed: boolean;
}

/** Keeps the failure of one tab away from the others. Its pane stays empty meanwhile. */
export class ItemBoundary extends Component<ItemBoundaryProps, ItemBoundaryState> {
  override state: ItemBoundaryState = {
    attempt: this.props.attempt,
    isVisible: this.props.isVisible,
    hasFailed: false,
  };

  static getDerivedStateFromProps(
    { attempt, isVisible }: ItemBoundaryProps,
    state: ItemBoundaryState,
  ): ItemBoundaryState {
    const isTriedAgain = attempt !== state.attempt || (isVisible && !state.isVisible);
    return { attempt, isVisible, hasFailed: state.hasFailed && !isTriedAgain };
  }

  static getDerivedStateFromError(): Partial<ItemBoundaryState> {
    return { hasFailed: true };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo): void {
    console.error('A tab of the workbench could not be drawn:', error, componentStack);
    this.props.onFailure(error);
  }

  override render(): ReactNode {
    return this.state.hasFailed ? null : this.props.children;
  }
}
