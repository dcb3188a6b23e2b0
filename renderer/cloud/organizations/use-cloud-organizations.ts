import { useState } from 'react';
import { createKeptEntries } from '#ui/core/kept-entries.ts';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import { useCloud, useCloudAnswer, type AskedAnswer } from '../answers/cloud.ts';
import { listCloudOrganizations, type CloudOrganization } from './organization-questions.ts';

/** By user. */
const chosenOrganizations = createKeptEntries<string>('marrovek.cloud.organizations', 8);

interface CloudOrganizations {
  readonly answer: AskedAnswer<readonly CloudOrganization[]>;
  /** The only one, or the one that was chosen; null until then. */
  readonly organization: CloudOrganization | null;
  readonly selectOrganization: (id: string) => void;
}

/** Those that the user belongs to. Where a choice decides where something goes, it is made each time anew. */
export function useCloudOrganizations(
  selectionPolicy: 'remembered' | 'explicit',
  first: string | null = null,
): CloudOrganizations {
  const { account } = useCloud();
  const userId = useStoreState(account).session?.user_id ?? '';
  const answer = useCloudAnswer(listCloudOrganizations);
  const [chosen, setChosen] = useState(first);
  const isRemembered = selectionPolicy === 'remembered';
  const id = chosen ?? (isRemembered ? chosenOrganizations.get(userId) : null);
  const all = answer.value ?? [];
  return {
    answer,
    organization: all.length === 1 ? all[0]! : (all.find((one) => one.id === id) ?? null),
    selectOrganization(next) {
      if (isRemembered) chosenOrganizations.keep(userId, next);
      setChosen(next);
    },
  };
}
