import type { ReactNode } from 'react';
import { createPortal } from 'react-dom';
import './desktop-overlay-portal.css';

/** Draws its children above everything else in the window, in the window's look. */
export function DesktopOverlayPortal({ children }: { readonly children: ReactNode }): ReactNode {
  return createPortal(children, getDesktopOverlayRoot(document));
}

/** Code that builds its own elements can append them here too. */
export function getDesktopOverlayRoot(document: Document): HTMLElement {
  const existing = document.querySelector<HTMLElement>('[data-mv-overlay-root="true"]');
  if (existing) return existing;
  const root = document.createElement('div');
  root.className = 'desktop-overlay-root';
  root.dataset['mvOverlayRoot'] = 'true';
  root.dataset['mvAppearanceRoot'] = 'true';
  document.body.append(root);
  return root;
}
