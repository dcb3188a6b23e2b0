/*
 * Draws a row of controls over an office document, with one button for each action it is given and
 * any further controls before them. A click runs the action, and if that fails, its description
 * appears as an alert in the same row.
 */
import { SquarePen } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { describeError } from '#shared/describe-error.ts';
import { Button } from '../../kit/controls/button.tsx';
import type { PresetViewerRenderContext } from '../viewer-contract.ts';

interface EditorActionsProps {
  readonly actions: NonNullable<PresetViewerRenderContext['officeEditorActions']>;
  /** More controls, such as the zoom. */
  readonly children?: ReactNode;
}

/** Over the document: ways into other programs' editors, where the host knows some. */
export function EditorActions({ actions, children = null }: EditorActionsProps): ReactNode {
  const [failure, setFailure] = useState<string | null>(null);
  // Without actions the row still appears when there are other controls to hold.
  if (actions.length === 0 && !children) return null;
  const run = async (activate: () => void | Promise<void>): Promise<void> => {
    // A new run clears the message of the last one, so an alert belongs to the latest failure.
    setFailure(null);
    try {
      // Awaiting inside the try catches both a thrown error and a rejected promise.
      await activate();
    } catch (error) {
      setFailure(describeError(error));
    }
  };
  return (
    <div className="office-controls">
      {failure !== null && (
        <p role="alert" dir="auto">
          {failure}
        </p>
      )}
      {children}
      {actions.map(({ id, label, activate }) => (
        <Button
          key={id}
          isCompact
          leadingIcon={<SquarePen size={14} aria-hidden />}
          onClick={() => void run(activate)}
        >
          {label}
        </Button>
      ))}
    </div>
  );
}
