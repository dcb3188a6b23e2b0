/*
 * Stores a picked picture through the viewer's asset service and then sets it as the `src` of an
 * element. `start` lets one import run at a time; failures end as a message in `setError`, so the
 * promise in `running` can be awaited without a catch.
 */
import { useRef, useState, type RefObject } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { useViewerServices } from '../../viewer-services.tsx';
import type { HtmlEditOperation } from '../source/compile-edit.ts';
import { imageSourceReference } from '../source/image-reference.ts';
import type { HtmlVisualSession } from './visual-session.ts';

interface ImageImport {
  /** The element that gets a picture; null while none does. */
  readonly importingId: string | null;
  /** Never fails; null while there is none. */
  readonly running: RefObject<Promise<void> | null>;
  /** Null where no files can be stored. */
  readonly start: ((id: string, file: File) => void) | null;
}

/** Puts a picture beside the page, and then into an element of it. */
export function useImageImport(
  session: HtmlVisualSession,
  path: string,
  change: (id: string, operation: HtmlEditOperation) => void,
  setError: (error: string | null) => void,
): ImageImport {
  const { t } = useLocalization();
  const { assets } = useViewerServices();
  const [importingId, setImportingId] = useState<string | null>(null);
  const running = useRef<Promise<void> | null>(null);

  async function importImage(id: string, file: File): Promise<void> {
    const { baseHref } = session.index;
    // Tells the last catch how far it came: null when storing failed, a path when the file is
    // stored but the element didn't get it.
    let imported: string | null = null;
    try {
      // A trial with the page's own path: if no reference can be made under this base, it throws
      // before a file is stored.
      imageSourceReference(path, path, baseHref);
    } catch {
      return setError(t('editor.html.unsupportedBase'));
    }
    setError(null);
    try {
      imported = (await assets!.importImage(path, file)).path;
      change(id, { kind: 'attribute', name: 'src', value: imageSourceReference(path, imported, baseHref) });
    } catch {
      const unused = imported && t('editor.html.importUnattached', { path: bidiIsolate(imported) });
      setError(unused || t('editor.html.importFailed'));
    }
  }

  function start(id: string, file: File): void {
    // The ref changes at once, while the state shows only after the next render, so a second call
    // right after the first is ignored here.
    if (running.current) return;
    setImportingId(id);
    // `finally` runs its callback later even if the import returns early, so the ref is set before
    // it is cleared.
    running.current = importImage(id, file).finally(() => {
      running.current = null;
      setImportingId(null);
    });
  }

  return { importingId, running, start: assets && start };
}
