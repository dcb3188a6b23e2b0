import { Component, createContext, memo, useContext, type ReactNode } from 'react';
import type { ViewerSurfacePreparation } from '#shared/documents/viewers/preset-viewer-contract.ts';
import './document-surface-host.css';

export interface DocumentSurfaceHostProps {
  /** Another one is another document. */
  readonly surfaceKey: string;
  /** Where the document lies. */
  readonly surfaceName?: string | undefined;
  readonly surfacePreparation?: ViewerSurfacePreparation;
  /** Lies over a surface that has to be visible before it can be ready. */
  readonly pendingIndicator?: ReactNode;
  readonly children: (controls: DocumentSurfaceRenderControls) => ReactNode;
}

export interface DocumentSurfaceRenderControls {
  readonly onSurfaceReady: () => void;
}

type DocumentSurfaceState = 'committed' | 'staging';

const SurfaceStateContext = createContext<DocumentSurfaceState>('committed');

/**
 * Whether the document around can be seen. What lies outside the page has to hide itself until then.
 *
 * @public for native views
 */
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
 * A surface that has to be visible to be drawn takes the place at once.
 */
export class DocumentSurfaceHost extends Component<DocumentSurfaceHostProps, State> {
  override state: State = {
    requestedKey: null,
    committed: null,
    staging: null,
    committedReady: false,
    nextId: 0,
  };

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

  override render(): ReactNode {
    const { committed, staging, committedReady } = this.state;
    const { pendingIndicator } = this.props;
    const isVisiblyPending = committed?.preparation === 'requires-visible' && !committedReady;
    return (
      <div
        className="document-surface-host"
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
              inert={isStaging}
              aria-hidden={isStaging || undefined}
            >
              <SurfaceStateContext value={surfaceState}>
                <SurfaceContent id={surface.id} render={surface.render} onReady={this.#onReady} />
              </SurfaceStateContext>
            </div>
          );
        })}
        {isVisiblyPending && pendingIndicator !== undefined && (
          <div className="document-surface-preparation-pending">{pendingIndicator}</div>
        )}
      </div>
    );
  }
}

/** Drawn again when the host is given something else, not when its surface takes the place of another. */
const SurfaceContent = memo(function SurfaceContent({
  id,
  render,
  onReady,
}: Pick<Surface, 'id' | 'render'> & { readonly onReady: (id: number) => void }): ReactNode {
  return render({ onSurfaceReady: () => onReady(id) });
});
