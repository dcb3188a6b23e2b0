import { Cable, Globe } from 'lucide-react';
import type { ReactNode } from 'react';
import { cloudIntegrationIconUrl } from '../answers/cloud-texts.ts';
import { isWebPage } from './automation-config.ts';

interface AutomationProviderIconProps {
  readonly provider: string;
  /** Of a service that we have no sign of. */
  readonly iconUrl?: string | undefined;
}

export function AutomationProviderIcon({ provider, iconUrl = '' }: AutomationProviderIconProps): ReactNode {
  // Other addresses can lead into the user's own network.
  const given = URL.parse(iconUrl)?.protocol === 'https:' ? iconUrl : '';
  const source = cloudIntegrationIconUrl(provider) || given;
  if (source) {
    return <img src={source} alt="" width={18} height={18} referrerPolicy="no-referrer" draggable={false} />;
  }
  const Icon = isWebPage(provider) ? Globe : Cable;
  return <Icon size={18} strokeWidth={1.75} aria-hidden />;
}
