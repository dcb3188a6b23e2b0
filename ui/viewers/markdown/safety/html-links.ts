/**
 * Lets the links that came out of the sanitiser be opened, with a press or with Enter. They have no address of their own
 * that the page could follow.
 */
export function bindHtmlLinks(root: ParentNode, signal: AbortSignal, open: (href: string) => void): void {
  for (const link of root.querySelectorAll<HTMLElement>('[data-md-href]')) {
    const href = link.dataset['mdHref']!;
    link.title = href; // what somebody has written there may name another place
    link.dataset['mdLinkInteraction'] = 'navigate';
    link.dataset['mvContentInteraction'] = 'navigation';
    const follow = (event: Event) => {
      event.preventDefault();
      event.stopPropagation();
      open(href);
    };
    link.addEventListener('click', follow, { signal });
    link.addEventListener(
      'keydown',
      (event) => {
        if (event.key === 'Enter') follow(event);
      },
      { signal },
    );
  }
}
