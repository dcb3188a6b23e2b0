import type { Fields } from '#shared/fields.ts';

/** The one way to sign in that this agent must offer. */
export function requireAuthentication(label: string, methodId: string) {
  return (methods: readonly Fields[]): string => {
    if (methods.some(({ id }) => id === methodId)) return methodId;
    throw new Error(`${label} did not advertise the required authentication method.`);
  };
}
