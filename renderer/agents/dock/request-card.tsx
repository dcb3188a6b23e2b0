import { useEffect, useRef, useState, type ReactNode } from 'react';
import './dock.css';

interface RequestCardProps {
  readonly label: string;
  readonly title: string;
  /** What is waited for. */
  readonly status?: string;
  readonly children: ReactNode;
  readonly actions: ReactNode;
  /** Stands before them, and is the nearest for whoever comes back from the composer with the keyboard. */
  readonly refusal?: ReactNode;
}

/** Whoever has just pressed something else may press here without having read. */
const SETTLE_MS = 500;

/** Something that the agent waits for. It takes the keys only from nobody, so that no typed letter answers it. */
export function RequestCard({
  label,
  title,
  status,
  children,
  actions,
  refusal,
}: RequestCardProps): ReactNode {
  const card = useRef<HTMLElement>(null);
  const [isSettled, setSettled] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setSettled(true), SETTLE_MS);
    return () => clearTimeout(timer);
  }, []);
  useEffect(() => {
    const isFree = document.activeElement === null || document.activeElement === document.body;
    if (!isSettled || !isFree) return;
    const find = (selector: string) => card.current!.querySelector<HTMLElement>(selector);
    (find('footer > div button') ?? find('footer button'))?.focus();
  }, [isSettled]);
  return (
    <section ref={card} className="agent-request-card" aria-label={label} aria-live="polite">
      <header>
        <h2 dir="auto">{title}</h2>
        {status !== undefined && <small>{status}</small>}
      </header>
      <div data-mv-scrollbar="panel">{children}</div>
      <footer inert={!isSettled}>
        {actions}
        {refusal !== undefined && <div>{refusal}</div>}
      </footer>
    </section>
  );
}
