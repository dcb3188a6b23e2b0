import {
  useLayoutEffect,
  useMemo,
  useState,
  type Dispatch,
  type RefObject,
  type SetStateAction,
} from 'react';
import { useDocumentModelOwner, useOpenDocument } from '../open-document-context.tsx';

interface KeptViewStates {
  readonly readViewState: (role: string) => unknown;
  readonly writeViewState: (role: string, value: unknown) => void;
}

/** Of a document that is only shown, too. Null outside a document. */
function useKeptViewStates(): KeptViewStates | null {
  const owner = useDocumentModelOwner();
  const viewStates = useOpenDocument()?.viewStates;
  return useMemo(() => {
    if (owner || !viewStates) return owner;
    return {
      readViewState: (role) => viewStates.get(role),
      writeViewState: (role, value) => void viewStates.set(role, value),
    };
  }, [owner, viewStates]);
}

/**
 * State of an editor that is still there when the editor comes back. `restored` tells that it was, as it was when the
 * editor appeared. `role` begins with the editor's name.
 */
export function useRetainedEditorViewState<Value>(
  role: string,
  initialValue: Value,
): [value: Value, setValue: Dispatch<SetStateAction<Value>>, restored: boolean] {
  const owner = useKeptViewStates();
  const [restored] = useState(() => owner?.readViewState(role) !== undefined);
  const [value, setValue] = useState(() => (restored ? (owner?.readViewState(role) as Value) : initialValue));
  useLayoutEffect(() => owner?.writeViewState(role, value), [owner, role, value]);
  return [value, setValue, restored];
}

interface ScrollOffsets {
  readonly top: number;
  readonly left: number;
}

/** Scrolls the element to where it was when the editor was last shown. It has to have its full height at once. */
export function useRetainedEditorScroll(role: string, element: RefObject<HTMLElement | null>): void {
  const owner = useKeptViewStates();
  useLayoutEffect(() => {
    const scroller = element.current;
    if (!owner || !scroller) return;
    const remember = () => owner.writeViewState(role, { top: scroller.scrollTop, left: scroller.scrollLeft });
    const offsets = owner.readViewState(role) as ScrollOffsets | undefined;
    if (offsets) scroller.scrollTo(offsets);
    scroller.addEventListener('scroll', remember, { passive: true });
    return () => {
      scroller.removeEventListener('scroll', remember);
      remember();
    };
  }, [owner, role, element]);
}
