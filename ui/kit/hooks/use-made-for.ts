import { useState } from 'react';

/** Makes a value anew only when one of the keys is another one, whatever else `make` uses. */
export function useMadeFor<Value>(keys: readonly unknown[], make: () => Value): Value {
  const [made, setMade] = useState(() => ({ keys, value: make() }));
  if (keys.every((key, index) => Object.is(key, made.keys[index]))) return made.value;
  const next = { keys, value: make() };
  setMade(next);
  return next.value;
}
