import { useLayoutEffect, useState, type ComponentType, type ReactNode } from 'react';

/**
 * A component whose code loads when it is first drawn; there is nothing until then. React's own `lazy` shows what has
 * come 300 ms later, so that a page does not change too often, and whoever has clicked waits for nothing.
 */
export function lazyComponent<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
): (props: Props) => ReactNode {
  let loaded: ComponentType<Props> | null = null;
  return function LazyComponent(props) {
    const [Component, setComponent] = useState(() => loaded);
    const [failure, setFailure] = useState<{ readonly error: unknown } | null>(null);
    useLayoutEffect(() => {
      if (Component) return;
      load().then(
        (component) => {
          loaded = component;
          setComponent(() => component);
        },
        (error: unknown) => setFailure({ error }),
      );
    }, [Component]);
    if (failure) throw failure.error;
    return Component && <Component {...props} />;
  };
}
