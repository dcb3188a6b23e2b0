import { useEffect, useEffectEvent, useState } from 'react';
import { hasMotion } from '#ui/kit/has-motion.ts';

/** In frames: so soon has the page shown what has come in one go. */
const CATCH_UP = 8;

/** Text that arrives in gushes flows evenly. What is there already, or takes the place of other words, shows at once. */
export function useRevealedText(text: string, isStreaming: boolean): string {
  const [shown, setShown] = useState(text);
  const isBehind = isStreaming && shown !== text && text.startsWith(shown) && hasMotion();
  if (!isBehind && shown !== text) setShown(text);
  const showMore = useEffectEvent(() => setShown(text.slice(0, nextLength(text, shown.length))));
  useEffect(() => {
    if (!isBehind) return;
    let frame = requestAnimationFrame(function next() {
      showMore();
      frame = requestAnimationFrame(next);
    });
    return () => cancelAnimationFrame(frame);
  }, [isBehind]);
  return isBehind ? shown : text;
}

function nextLength(text: string, length: number): number {
  const next = length + Math.ceil((text.length - length) / CATCH_UP);
  const isHalfSign = /[\uDC00-\uDFFF]/u.test(text.charAt(next));
  return isHalfSign ? next + 1 : next;
}
