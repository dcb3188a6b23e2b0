/*
 * Joins a find bar to whichever adapter the viewer below registers through context. Queries and
 * steps go from the bar to the adapter, and the result that comes back is kept here as state for
 * the bar to show. While an adapter is registered, a command that opens the bar is published to
 * the surroundings. Keys are caught in the capture phase, before the document's own handlers see
 * them. When the adapter withdraws, the bar closes and the query is forgotten.
 */
import {
  useCallback,
  useContext,
  useEffect,
  useMemo,
  useRef,
  useState,
  type KeyboardEvent,
  type ReactNode,
} from 'react';
import { flushSync } from 'react-dom';
import { TEXT } from '../../kit/controls/stay-in-text.ts';
import { useStableEventCallback } from '../../kit/hooks/use-stable-event-callback.ts';
import { isInOpenList } from '../../kit/overlays/overlay-order.ts';
import { EditorFindPublisherContext, EditorFindRegistrationContext } from './editor-find-context.tsx';
import {
  NOTHING_FOUND,
  type EditorFindAdapter,
  type EditorFindDirection,
  type EditorFindResult,
  type KeyPress,
} from './editor-find-contract.ts';
import { FindBar } from './find-bar.tsx';

/** Puts a find bar over a document whose viewer registers an adapter. */
export function EditorFindHost({
  documentId,
  children,
}: {
  readonly documentId: string;
  readonly children: ReactNode;
}): ReactNode {
  const [adapter, setAdapter] = useState<EditorFindAdapter | null>(null);
  // Holds the same adapter as the state, but changes at once, so that registering and withdrawing
  // can be told apart before the next render.
  const registered = useRef<EditorFindAdapter | null>(null);
  const [open, setOpen] = useState(false);
  const [isReplacing, setReplacing] = useState(false);
  const [query, setQuery] = useState('');
  const [result, setResult] = useState<EditorFindResult>(NOTHING_FOUND);
  const field = useRef<HTMLInputElement>(null);
  const publish = useContext(EditorFindPublisherContext);

  const reset = useCallback(() => {
    setOpen(false);
    setReplacing(false);
    setQuery('');
    setResult(NOTHING_FOUND);
  }, []);
  const register = useStableEventCallback((next: EditorFindAdapter) => {
    const wanted = registered.current ? query : ''; // beside another one, it goes on with what is looked for
    registered.current = next;
    setAdapter(next);
    setResult(next.setQuery(wanted));
    return () => {
      // A new adapter may register before the old one withdraws. The late withdrawal must then
      // leave the new one and the open bar alone.
      if (registered.current !== next) return;
      registered.current = null;
      setAdapter(null);
      reset();
    };
  });
  const show = useCallback(() => {
    // With the focus already in the find field, the query stays as it is and is just selected
    // again.
    const selected = document.activeElement === field.current ? '' : adapter?.getSelectedText?.();
    flushSync(() => setOpen(true)); // what is typed next must not reach the document
    if (adapter && selected) {
      // Rendered at once as well, because the `select` below has to mark the new text and not the
      // one before it.
      flushSync(() => setQuery(selected));
      setResult(adapter.setQuery(selected));
    }
    field.current?.select();
  }, [adapter]);

  const openWithKey = useCallback(
    (press: KeyPress): boolean => {
      const isFind = (press.ctrlKey || press.metaKey) && press.key.toLowerCase() === 'f';
      const isReplace = isReplaceShortcut(press); // where nothing can be replaced, one can still look for it
      if (!isFind && !isReplace) return false;
      if (isReplace) setReplacing(true);
      show();
      return true;
    },
    [show],
  );

  // Adapters whose matches change with the content report them here; the function that `subscribe`
  // returns ends it when the adapter changes.
  useEffect(() => adapter?.subscribe?.(setResult), [adapter]);
  const command = useMemo(
    () => (adapter ? { documentId, open: show, openWithKey } : null),
    [adapter, documentId, show, openWithKey],
  );
  useEffect(() => (command && publish ? publish(command) : undefined), [command, publish]);

  const search = (next: string): void => {
    setQuery(next);
    if (adapter) setResult(adapter.setQuery(next));
  };
  const close = (): void => {
    // Who already writes in the document goes on there, and not over what was found.
    if (!document.activeElement?.matches(TEXT)) adapter?.focusEditor();
    adapter?.clear();
    reset();
  };
  const step = (direction: EditorFindDirection): void => {
    if (adapter && query !== '') setResult(adapter.move(direction));
  };
  const onKeyDown = (event: KeyboardEvent): void => {
    // A menu that the document has opened takes Escape for itself.
    if (!adapter || event.defaultPrevented || event.nativeEvent.isComposing) return;
    // Escape in an open list is left to that list. Otherwise it closes the bar and goes no
    // further, by the two calls at the end.
    if (open && event.key === 'Escape' && !isInOpenList(event.target)) close();
    else if (open && event.key === 'Enter' && event.target === field.current) {
      // Enter counts here just in the find field; in the replacement field the bar handles it
      // itself.
      event.preventDefault();
      step(event.shiftKey ? 'previous' : 'next');
      return;
    } else if (!openWithKey(event)) return;
    event.preventDefault();
    event.stopPropagation();
  };

  return (
    <div
      className="editor-find-host"
      data-find-available={adapter ? true : undefined}
      onKeyDownCapture={onKeyDown}
    >
      <EditorFindRegistrationContext value={register}>{children}</EditorFindRegistrationContext>
      {open && adapter && (
        <FindBar
          field={field}
          query={query}
          result={result}
          replacing={adapter.canReplace?.() ? isReplacing : null}
          onReplacingChange={setReplacing}
          onQuery={search}
          onStep={step}
          onReplace={(replacement, all) => {
            // Both methods are optional, and without a result the count that is shown stays.
            const next = all ? adapter.replaceAll?.(replacement) : adapter.replace?.(replacement);
            if (next) setResult(next);
          }}
          onClose={close}
        />
      )}
    </div>
  );
}

/**
 * On a Mac it is Command+Option+F, elsewhere Ctrl+H. Option changes the typed character there, so
 * the physical key is compared.
 */
function isReplaceShortcut({ key, code, ctrlKey, metaKey, altKey }: KeyPress): boolean {
  if (/mac/i.test(navigator.platform)) return metaKey && altKey && code === 'KeyF'; // the key is "ƒ" then
  return ctrlKey && !altKey && key.toLowerCase() === 'h';
}
