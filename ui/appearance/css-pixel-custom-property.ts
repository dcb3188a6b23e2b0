import { useLayoutEffect, useState, type RefObject } from 'react';
import { subscribeTypographyChanges } from './typography-changes.ts';

/** What `--mv-control-size` is at the medium text size, in pixels. */
export const STANDARD_CONTROL_SIZE = 32;

type CustomPropertyName = `--${string}`;

const PIXEL_LENGTH = /^(-?\d+(?:\.\d+)?)px$/;

/** The value of a CSS custom property in pixels, or `fallback` when it is not above zero. */
export function resolveCssPixelCustomProperty(
  element: Element,
  propertyName: CustomPropertyName,
  fallback: number,
): number {
  const view = element.ownerDocument.defaultView;
  if (!view) return fallback;
  const written = PIXEL_LENGTH.exec(view.getComputedStyle(element).getPropertyValue(propertyName).trim());
  const pixels = Number(written?.[1]);
  return pixels > 0 ? pixels : measureCustomProperty(element, propertyName, fallback, view);
}

/** Lets the browser compute other units, `calc()` and `var()`. */
function measureCustomProperty(
  element: Element,
  propertyName: CustomPropertyName,
  fallback: number,
  view: Window,
): number {
  const probe = element.ownerDocument.createElement('span');
  probe.ariaHidden = 'true';
  probe.style.cssText = `position: absolute; visibility: hidden; pointer-events: none; contain: strict; block-size: 0;
    inline-size: var(${propertyName}, ${fallback}px)`;
  element.append(probe);
  const pixels = Number.parseFloat(view.getComputedStyle(probe).inlineSize);
  probe.remove();
  return pixels > 0 && Number.isFinite(pixels) ? pixels : fallback;
}

/** What `resolveCssPixelCustomProperty` answers, also after a change of the window's look. */
export function useCssPixelCustomProperty(
  elementRef: RefObject<Element | null>,
  propertyName: CustomPropertyName,
  fallback: number,
): number {
  const [pixels, setPixels] = useState(fallback);
  useLayoutEffect(() => {
    const element = elementRef.current;
    if (!element) return;
    const read = () => setPixels(resolveCssPixelCustomProperty(element, propertyName, fallback));
    read();
    // Any attribute of the appearance root may change sizes.
    const observer = new MutationObserver(read);
    observer.observe(element.closest('[data-mv-appearance-root]') ?? element.ownerDocument.documentElement, {
      attributes: true,
    });
    const unsubscribe = subscribeTypographyChanges(element.ownerDocument, read);
    return () => {
      observer.disconnect();
      unsubscribe();
    };
  }, [elementRef, propertyName, fallback]);
  return pixels;
}
