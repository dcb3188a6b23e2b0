/*
 * Shows a message with a reload button, and tries to save the open documents before it reloads. A
 * click moves from `idle` to `saving`; success reloads the page, while a failure or a wait that is
 * too long leads to `warned`. From there a second click reloads without another attempt to save.
 */
import { RefreshCw, TriangleAlert } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { waitAtMost } from '#shared/wait-at-most.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { flushActiveDocumentSessions } from '#ui/documents/moves/close-documents.ts';
import './application-failure.css';

export interface ApplicationFailureTexts {
  readonly title: string;
  readonly description: string;
  readonly refreshLabel: string;
  /** Replaces the description when a reload would lose unsaved text. */
  readonly unsavedWarning: string;
}

/**
 * Ten seconds, so that a save that hangs cannot block the reload for good.
 */
const SAVE_MS = 10_000;

/** Fills the window when the application cannot go on without a reload. */
export function ApplicationFailure(texts: ApplicationFailureTexts): ReactNode {
  const [step, setStep] = useState<'idle' | 'saving' | 'warned'>('idle');

  async function reload(): Promise<void> {
    if (step !== 'warned') {
      setStep('saving');
      try {
        await waitAtMost(flushActiveDocumentSessions(), SAVE_MS, 'Saving takes too long.');
      } catch (error) {
        console.warn('Documents could not be saved before the reload:', error);
        // Enables the button again and swaps in the warning; the return keeps the page, and the
        // unsaved text, alive.
        setStep('warned');
        return;
      }
    }
    location.reload();
  }

  return (
    <main className="application-render-fallback" role="alert">
      <TriangleAlert size={22} strokeWidth={1.75} aria-hidden />
      <strong>{texts.title}</strong>
      <p>{step === 'warned' ? texts.unsavedWarning : texts.description}</p>
      <Button
        disabled={step === 'saving'}
        leadingIcon={<RefreshCw size={14} strokeWidth={1.75} aria-hidden />}
        onClick={() => void reload()}
      >
        {texts.refreshLabel}
      </Button>
    </main>
  );
}
