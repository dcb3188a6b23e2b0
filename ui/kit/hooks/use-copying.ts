import { usePassingState } from './use-passing-state.ts';

const COPIED_MS = 1500;

interface Copying {
  /** True for a moment. */
  readonly isCopied: boolean;
  readonly copy: (text: string) => void;
}

/** For a button that copies a text and says so. */
export function useCopying(): Copying {
  const [isCopied, setCopied] = usePassingState(false, COPIED_MS);
  return {
    isCopied,
    copy(text) {
      navigator.clipboard.writeText(text).then(
        () => setCopied(true),
        () => {}, // the button shows that nothing was copied
      );
    },
  };
}
