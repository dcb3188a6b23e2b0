/*
 * Adds the privacy page to the application's settings, but only where the desktop offers
 * telemetry.
 */
import { Shield } from 'lucide-react';
import { hasService } from '#shared/has-service.ts';
import { lazyComponent } from '#ui/kit/lazy-component.tsx';
import type { WindowContext, WindowFeature } from '../window/window-feature.ts';

/**
 * Loaded apart from this hook, which itself needs only the title and the icon.
 */
const PrivacySettingsSection = lazyComponent(
  async () => (await import('./privacy-settings.tsx')).PrivacySettingsSection,
);

export function useTelemetry({ desktop }: WindowContext): WindowFeature | null {
  // This check also narrows the type to what the page demands.
  if (!hasService(desktop, 'telemetry')) return null;
  return {
    settingsSections: [
      {
        group: 'application',
        id: 'privacy',
        labelId: 'settings.privacy.title',
        icon: Shield,
        view: <PrivacySettingsSection desktop={desktop} />,
      },
    ],
  };
}
