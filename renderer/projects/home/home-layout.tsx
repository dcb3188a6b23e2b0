import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { BrandMarkIcon } from '../../window/brand-mark-icon.tsx';

export function HomeBrandHeader({ homeState }: { readonly homeState: 'projects' | 'empty' }): ReactNode {
  const { t } = useLocalization();
  return (
    <header className="onboarding-home-brand">
      <BrandMarkIcon size={42} />
      <h1>
        {t(homeState === 'empty' ? 'onboarding.brand.agentReadyMessage' : 'onboarding.section.chooseProject')}
      </h1>
    </header>
  );
}

/** The main part of the home screen: the recent projects, or the form for the first one. */
export function HomePrimarySlot({
  kind,
  children,
}: {
  readonly kind: 'projects' | 'create';
  readonly children: ReactNode;
}): ReactNode {
  return (
    <div className="onboarding-home-primary" data-onboarding-primary={kind}>
      {children}
    </div>
  );
}
