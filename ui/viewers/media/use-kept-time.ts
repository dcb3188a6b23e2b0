import type { SyntheticEvent } from 'react';
import { useOpenDocument } from '../../documents/open-document-context.tsx';

type PlayerEvent = SyntheticEvent<HTMLMediaElement>;

const KEPT_TIME = 'media:time';

/** For a player: whoever comes back to a recording goes on where they were. */
export function useKeptTime() {
  const viewStates = useOpenDocument()?.viewStates;
  return {
    restoreTime({ currentTarget }: PlayerEvent): void {
      const time = viewStates?.get(KEPT_TIME) as number | undefined;
      if (time !== undefined) currentTarget.currentTime = time;
    },
    keepTime: ({ currentTarget }: PlayerEvent) => void viewStates?.set(KEPT_TIME, currentTarget.currentTime),
  };
}
