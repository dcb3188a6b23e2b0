/*
 * Keeps the last size told for an observed element and calls its listeners when a side has changed
 * by at least half a pixel. A signal from the registration only marks the element as pending.
 * `read` empties that set and measures, and `publish`, given its result, stores the sizes and
 * calls the listeners. So what a listener changes in the page cannot disturb the measuring of the
 * same round.
 */
import type { EditorLayoutRegistration } from '../surface/editor-layout.ts';

export type SizeListener = (size: number, previous: number | null) => void;

interface Size {
  readonly width: number;
  readonly height: number;
}

interface Observation {
  size: Size | null;
  readonly onHeight: SizeListener | undefined;
  readonly onWidth: SizeListener | undefined;
  readonly stop: () => void;
}

export interface SizeChange extends Size {
  readonly element: Element;
  readonly observation: Observation;
}

/** Smaller differences come from rounding. */
const LEAST_CHANGE = 0.5;

/**
 * A first size counts as moved. From 20, 20.4 is no move and 20.5 is one.
 */
export function hasMoved(size: number, previous: number | undefined): boolean {
  return previous === undefined || Math.abs(size - previous) >= LEAST_CHANGE;
}

/** Sizes of the widgets in a view: measured together, and told after all have been measured. */
export class ObservedSizes {
  readonly #observations = new Map<Element, Observation>();
  readonly #pending = new Set<Element>();

  observe(
    registration: EditorLayoutRegistration,
    element: Element,
    changed: () => void,
    onHeight?: SizeListener,
    onWidth?: SizeListener,
  ): () => void {
    // An element has one observation: the new one starts without a size, so its first measurement
    // is told with `null` as the previous size.
    this.#observations.get(element)?.stop();
    const end = registration.observe(element, () => {
      this.#pending.add(element);
      changed();
    });
    const observation: Observation = {
      size: null,
      onHeight,
      onWidth,
      stop: () => {
        // The stop function of a replaced observation does nothing, or it would end its successor.
        if (this.#observations.get(element) !== observation) return;
        this.#observations.delete(element);
        this.#pending.delete(element);
        end();
      },
    };
    this.#observations.set(element, observation);
    return observation.stop;
  }

  read(): readonly SizeChange[] {
    const elements = [...this.#pending];
    this.#pending.clear();
    return elements.flatMap((element) => {
      const observation = this.#observations.get(element);
      if (!observation || !element.isConnected) return [];
      const { width, height } = element.getBoundingClientRect();
      const { size } = observation;
      const isSame = !hasMoved(width, size?.width) && !hasMoved(height, size?.height);
      // A size that hasn't moved isn't stored, so small steps add up: after 20, 20.3 is dropped,
      // but 20.6 is told.
      return isSame ? [] : [{ element, observation, width, height }];
    });
  }

  publish(changes: readonly SizeChange[]): void {
    for (const { element, observation, width, height } of changes) {
      // A listener before this one may have replaced the widget.
      if (this.#observations.get(element) !== observation || !element.isConnected) continue;
      const { size } = observation;
      observation.size = { width, height };
      if (hasMoved(height, size?.height)) observation.onHeight?.(height, size?.height ?? null);
      if (hasMoved(width, size?.width)) observation.onWidth?.(width, size?.width ?? null);
    }
  }

  clear(): void {
    this.#observations.clear();
    this.#pending.clear();
  }
}
