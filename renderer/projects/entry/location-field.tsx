import { Folder } from 'lucide-react';
import { useEffect, useEffectEvent, useId, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { ProjectLocationGrant } from '#shared/projects/project-entry-records.ts';
import './project-entry.css';

export interface ProjectLocationSource {
  /** The folder for new projects, unless the user chooses another one. */
  readonly onDefaultLocation: () => Promise<ProjectLocationGrant>;
  /** Null when the user has chosen none. */
  readonly onChooseLocation: () => Promise<ProjectLocationGrant | null>;
}

interface ProjectLocation {
  readonly location: ProjectLocationGrant | null;
  readonly browsing: boolean;
  readonly browse: () => Promise<void>;
}

/** The folder for a new project: the usual place, until the user chooses another one. */
export function useProjectLocation(
  { onDefaultLocation, onChooseLocation }: ProjectLocationSource,
  /** Null at each new attempt. */
  onError: (reason: unknown) => void,
  onChosen: () => void = () => {},
): ProjectLocation {
  const [location, setLocation] = useState<ProjectLocationGrant | null>(null);
  const [browsing, setBrowsing] = useState(false);

  const askForDefault = useEffectEvent(onDefaultLocation);
  useEffect(() => {
    askForDefault().then(
      (grant) => setLocation((chosen) => chosen ?? grant),
      () => {}, // the user can still choose
    );
  }, []);

  const browse = async (): Promise<void> => {
    onError(null);
    setBrowsing(true);
    try {
      const grant = await onChooseLocation();
      if (!grant) return;
      setLocation(grant);
      onChosen();
    } catch (error) {
      onError(error);
    } finally {
      setBrowsing(false);
    }
  };
  return { location, browsing, browse };
}

export function LocationField({
  label,
  placeholder,
  disabled,
  location,
  browsing,
  browse,
}: ProjectLocation & {
  readonly label: string;
  readonly placeholder: string;
  readonly disabled: boolean;
}): ReactNode {
  const { t } = useLocalization();
  const id = useId();
  const action = browsing ? 'browsing' : location ? 'change' : 'browse';
  return (
    <div className="mv-field">
      <span id={`${id}-label`} className="mv-field__label">
        {label}
      </span>
      <button
        id={id}
        type="button"
        className="mv-input project-location-button"
        aria-labelledby={`${id}-label ${id}`}
        disabled={disabled}
        onClick={() => void browse()}
      >
        <Folder size={14} strokeWidth={1.75} aria-hidden />
        <bdi className="project-location-path" dir="ltr" title={location?.path} aria-live="polite">
          {location?.path ?? placeholder}
        </bdi>
        <span className="project-location-action">{t(`onboarding.entry.create.${action}`)}</span>
      </button>
    </div>
  );
}
