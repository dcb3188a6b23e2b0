import {
  Component,
  createContext,
  createRef,
  memo,
  useContext,
  type MouseEvent,
  type ReactNode,
} from 'react';
import type { ViewerSurfacePreparation } from '#shared/documents/viewers/preset-viewer-contract.ts';
import { TypedAhead } from '../../kit/controls/typed-ahead.tsx';
import { focusQuietly } from '../../kit/overlays/focus.ts';
import './document-surface-host.css';
import { findEntrance, goToEntrance } from './find-entrance.ts';
import { typeInto } from './type-into.ts';

export interface DocumentSurfaceHostProps {
  /** Another one is another document. */
  readonly surfaceKey: string;
  /** Where the document lies. */
  readonly surfaceName?: string | undefined;
  readonly surfacePreparation?: ViewerSurfacePreparation;
  /** Lies over a surface that has to be visible before it can be ready. */
  readonly pendingIndicator?: ReactNode;
  /** Tells who can't see the screen that the document is on its way. */
  readonly pendingLabel: string;
  readonly children: (controls: DocumentSurfaceRenderControls) => ReactNode;
}

export interface DocumentSurfaceRenderControls {
  readonly onSurfaceReady: () => void;
}

type DocumentSurfaceState = 'committed' | 'staging';

const SurfaceStateContext = createContext<DocumentSurfaceState>('committed');

/** Whether the document around can be seen. What lies outside the page has to hide itself until then. */
export function useDocumentSurfaceState(): DocumentSurfaceState {
  return useContext(SurfaceStateContext);
}

interface Surface {
  readonly id: number;
  readonly key: string;
  readonly name: string;
  readonly preparation: ViewerSurfacePreparation;
  readonly render: DocumentSurfaceHostProps['children'];
}

interface State {
  readonly requestedKey: string | null;
  readonly committed: Surface | null;
  readonly staging: Surface | null;
  readonly committedReady: boolean;
  readonly nextId: number;
}

/**
 * Keeps a document on the screen until the next one can be shown, so that no half-drawn view flashes up:
 *
 *     A shown ──B asked for──> A shown, B drawn out of sight ──B ready──> B shown
 *
 * A surface that has to be visible to be drawn takes the place at once. What is typed in between is meant for the next
 * one, and goes there.
 */
export class DocumentSurfaceHost extends Component<DocumentSurfaceHostProps, State> {
  override state: State = {
    requestedKey: null,
    committed: null,
    staging: null,
    committedReady: false,
    nextId: 0,
  };
  readonly #host = createRef<HTMLDivElement>();
  readonly #typedAhead = createRef<HTMLTextAreaElement>();

  static getDerivedStateFromProps(props: DocumentSurfaceHostProps, state: State): Partial<State> {
    const {
      surfaceKey: key,
      surfaceName: name = key,
      surfacePreparation: preparation = 'hidden-safe',
    } = props;
    const { committed, staging, nextId } = state;
    const latest = { key, name, preparation, render: props.children };
    const known = [staging, committed].find((surface) => surface?.key === key);
    if (known && known === staging) return { requestedKey: key, staging: { ...known, ...latest } };
    if (known) return { requestedKey: key, committed: { ...known, ...latest }, staging: null };
    const surface = { id: nextId, ...latest };
    const next = { requestedKey: key, nextId: nextId + 1 };
    return committed && preparation === 'hidden-safe'
      ? { ...next, staging: surface }
      : { ...next, committed: surface, staging: null, committedReady: false };
  }

  /** A surface that has been dropped meanwhile no longer counts. */
  readonly #onReady = (id: number): void =>
    this.setState(({ committed, staging, committedReady }) => {
      if (staging?.id === id) return { committed: staging, staging: null, committedReady: true };
      return { committed, staging, committedReady: committedReady || committed?.id === id };
    });

  override getSnapshotBeforeUpdate(): Element | null {
    return document.activeElement; // it may lose the focus to this update
  }

  override componentDidUpdate(_: unknown, before: State, focused: Element | null): void {
    const awaited = findAwaited(this.state);
    const awaitedBefore = findAwaited(before);
    if (awaitedBefore?.id === awaited?.id) return;
    const typedAhead = this.#typedAhead.current!;
    const isShown = this.state.committed?.id === awaitedBefore?.id;
    const text = isShown ? typedAhead.value : ''; // else it was meant for another document
    typedAhead.value = '';
    const surface = this.#host.current!.querySelector<HTMLElement>(':scope > .is-committed')!;
    if (awaited) {
      if (surface.contains(focused)) focusQuietly(typedAhead);
      return;
    }
    const entrance = findEntrance(surface);
    if (focused === typedAhead) goToEntrance(entrance); // else somebody has gone somewhere else meanwhile
    typeInto(entrance, text);
  }

  /** Who clicks into the document before it is there wants to type in it. */
  readonly #onMouseDown = (event: MouseEvent): void => {
    if (!findAwaited(this.state)) return;
    const surface = this.#host.current!.querySelector<HTMLElement>(':scope > .is-committed')!;
    if (!this.state.staging && findEntrance(surface) !== surface) return; // what is there already takes it
    event.preventDefault();
    focusQuietly(this.#typedAhead.current!);
  };

  override render(): ReactNode {
    const { committed, staging, committedReady } = this.state;
    const { pendingIndicator, pendingLabel } = this.props;
    const isVisiblyPending = committed?.preparation === 'requires-visible' && !committedReady;
    return (
      <div
        ref={this.#host}
        className="document-surface-host"
        role="presentation"
        onMouseDown={this.#onMouseDown}
        data-transitioning={staging !== null}
        data-surface-preparation={committed?.preparation}
      >
        {[committed, staging].map((surface) => {
          if (!surface) return null;
          const isStaging = surface === staging;
          const surfaceState = isStaging ? 'staging' : 'committed';
          return (
            <div
              key={surface.id}
              className={`document-surface-slot is-${surfaceState}`}
              data-surface-key={surface.name}
              data-surface-state={surfaceState}
              data-surface-preparation={surface.preparation}
              data-surface-ready={!isStaging && committedReady}
              inert={staging !== null}
              aria-hidden={isStaging || undefined}
            >
              <SurfaceStateContext value={surfaceState}>
                <SurfaceContent id={surface.id} render={surface.render} onReady={this.#onReady} />
              </SurfaceStateContext>
            </div>
          );
        })}
        <TypedAhead
          ref={this.#typedAhead}
          hidden={findAwaited(this.state) === null}
          tabIndex={-1}
          aria-label={pendingLabel}
        />
        {isVisiblyPending && pendingIndicator !== undefined && (
          <div className="document-surface-preparation-pending">{pendingIndicator}</div>
        )}
      </div>
    );
  }
}

/** The document that somebody has asked for and can't see yet. */
function findAwaited({ committed, staging, committedReady }: State): Surface | null {
  return staging ?? (committedReady ? null : committed);
}

/** Drawn again when the host is given something else, not when its surface takes the place of another. */
const SurfaceContent = memo(function SurfaceContent({
  id,
  render,
  onReady,
}: Pick<Surface, 'id' | 'render'> & { readonly onReady: (id: number) => void }): ReactNode {
  return render({ onSurfaceReady: () => onReady(id) });
});
