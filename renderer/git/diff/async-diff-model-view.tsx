/*
 * Loads a model in the background and draws it with the component from its definition. The number
 * of tries and the identity of the props form a key; a new key cancels the running load and starts
 * another. Results carry the key they were made for, and rendering shows a loading state unless it
 * matches. Trying again only raises the number, which makes a new key.
 */
import { useEffect, useEffectEvent, useState, type ComponentType, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import { describeError } from '#shared/describe-error.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { GitLoadingState } from '../views/operation-button.tsx';

/** A comparison that takes a while to make. */
export interface DiffModelDefinition<Props, Model> {
  /** The same for props that ask for the same model. */
  readonly loadIdentity: (props: Props) => string;
  /**
   * Should stop on the signal, but need not: results after an abort are dropped.
   */
  readonly load: (props: Props, signal: AbortSignal) => Promise<Model>;
  readonly renderModel: ComponentType<{ readonly props: Props; readonly model: Model }>;
  /** Null for what has no better words than its own. */
  readonly explainError?: (message: string, t: MessageFormatter) => string | null;
}

type LoadState<Model> =
  | { readonly kind: 'ready'; readonly key: string; readonly model: Model }
  | { readonly kind: 'error'; readonly key: string; readonly message: string };

/** Shows a model once it is there, and never that of another file. */
export function AsyncDiffModelView<Props, Model>({
  definition,
  props,
}: {
  readonly definition: DiffModelDefinition<Props, Model>;
  readonly props: Props;
}): ReactNode {
  const { t } = useLocalization();
  const [tries, setTries] = useState(0);
  const [state, setState] = useState<LoadState<Model> | null>(null);
  // For example "0:a.docx", and "1:a.docx" after one retry. Props that change without changing the
  // identity do not load again.
  const key = `${tries}:${definition.loadIdentity(props)}`;
  // Reads the latest definition and props without making them dependencies, as a new props object
  // on each render would otherwise restart the load.
  const load = useEffectEvent((signal: AbortSignal) => definition.load(props, signal));
  useEffect(() => {
    const left = new AbortController();
    void (async () => {
      try {
        const model = await load(left.signal);
        if (!left.signal.aborted) setState({ kind: 'ready', key, model });
      } catch (error) {
        // Aborting often rejects the promise; without this check the cancelled load would show up
        // as an error.
        if (!left.signal.aborted) setState({ kind: 'error', key, message: describeError(error) });
      }
    })();
    return () => left.abort();
  }, [key]);

  // Holds from the first render with a new key, before the effect has even run, so the old model
  // is not drawn for the new file.
  if (state?.key !== key) return <GitLoadingState label={t('source-control.status.loadingDiff')} />;
  // Renamed with a capital letter, since JSX takes a lowercase name for an HTML element.
  const { renderModel: Shown, explainError } = definition;
  if (state.kind === 'ready') return <Shown props={props} model={state.model} />;
  const { message } = state;
  return (
    <div className="git-note danger" role="alert" dir="auto">
      {explainError?.(message, t) ??
        t('source-control.diff.loadFailedDetail', { detail: bidiIsolate(message) })}
      <Button isCompact tone="quiet" onClick={() => setTries(tries + 1)}>
        {t('source-control.diff.retry')}
      </Button>
    </div>
  );
}
