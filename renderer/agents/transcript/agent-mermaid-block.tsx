/*
 * Draws Mermaid source as a picture, with the given children in its place until a drawing
 * succeeds. One effect per source draws at once and again at each theme change, and its cleanup
 * ends both the subscription and the pending request.
 */
import { use, useEffect, useEffectEvent, useRef, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { mountDiagram } from '#ui/viewers/markdown/features/diagram/diagram-picture.ts';
import {
  getMermaidThemeSnapshot,
  subscribeMermaidThemeChanges,
} from '#ui/viewers/markdown/features/diagram/diagram-theme.ts';
import { diagrams } from '#ui/viewers/markdown/features/diagram/diagrams.ts';
import { ConversationContext } from './conversation-context.ts';

interface AgentMermaidBlockProps {
  readonly source: string;
  /** Its text: shown until there is a drawing, and where there can be none. */
  readonly children: ReactNode;
}

/** The drawing that an agent has described. */
export function AgentMermaidBlock({ source, children }: AgentMermaidBlockProps): ReactNode {
  const { t } = useLocalization();
  const { openLink } = use(ConversationContext);
  const place = useRef<HTMLDivElement>(null);
  const [isDrawn, setDrawn] = useState(false);

  // As an effect event it sees the current openLink without that being a dependency, so a new link
  // handler alone does not cause a redraw.
  const follow = useEffectEvent((text: string) => {
    const host = place.current!;
    let request = new AbortController();
    const draw = async (): Promise<void> => {
      // Only the latest request may draw: a theme change during rendering aborts the one before.
      request.abort();
      request = new AbortController();
      const { signal } = request;
      const theme = getMermaidThemeSnapshot(host);
      // A drawing that is already at hand is mounted without waiting.
      const svg = diagrams.peek(text, theme) ?? (await diagrams.render({ source: text, theme, signal }));
      // The wait may outlast the component or the theme, and a late result must not replace a
      // newer one.
      if (signal.aborted) return;
      mountDiagram(host, svg, openLink).scale(1);
      setDrawn(true);
    };
    const tryToDraw = () => void draw().catch(() => {}); // its text says what it was to be
    tryToDraw();
    const stop = subscribeMermaidThemeChanges(host, tryToDraw);
    return () => {
      stop();
      request.abort();
    };
  });
  useEffect(() => follow(source), [source]);

  return (
    <>
      <figure className="agent-diagram" hidden={!isDrawn} aria-label={t('agent.markdown.diagram')}>
        <div ref={place} />
      </figure>
      {!isDrawn && children}
    </>
  );
}
