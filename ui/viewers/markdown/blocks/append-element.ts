/**
 * Creates an element with the given class and returns it, already the parent's last child.
 */
export function appendElement<Name extends keyof HTMLElementTagNameMap>(
  parent: HTMLElement,
  name: Name,
  className: string,
): HTMLElementTagNameMap[Name] {
  const element = document.createElement(name);
  element.className = className;
  return parent.appendChild(element);
}
