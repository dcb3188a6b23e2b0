/** Ends a subscription; later calls do nothing. */
export type Unsubscribe = () => void;
