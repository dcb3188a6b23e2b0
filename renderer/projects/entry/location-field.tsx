import { Folder } from 'lucide-react';
import { useEffect, useEffectEvent, useId, useState, type ReactNode } from 'react';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { describeError } from '#shared/describe-error.ts';
import type { ProjectLocationGrant } from '#shared/projects/project-entry-records.ts';
import './project-entry.css';

export interface ProjectLocationSource {
  /** The folder for new projects, unless the user chooses another one. */
  readonly onDefaultLocation: () => Promise<ProjectLocationGrant>;
  /** Null when the user has chosen none. */
  readonly onChooseLocation: () => Promise<ProjectLocationGrant | null>;
}

/** Why a project could not be made or opened, and what has to change. */
export interface ProjectRefusal {
  readonly about: 'project' | 'location' | 'opening';
  readonly reason: unknown;
}

/** What the system says is about the folder; what the main process says is about the project. */
export function assignRefusal(reason: unknown): ProjectRefusal {
  return { about: /^E[A-Z]+: /.test(describeError(reason)) ? 'location' : 'project', reason };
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
  onRefusal: (refusal: ProjectRefusal | null) => void,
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
    onRefusal(null);
    setBrowsing(true);
    try {
      const grant = await onChooseLocation();
      if (!grant) return;
      setLocation(grant);
      onChosen();
    } catch (reason) {
      onRefusal({ about: 'location', reason });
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
  refusal,
  location,
  browsing,
  browse,
}: ProjectLocation & {
  readonly label: string;
  readonly placeholder: string;
  readonly disabled: boolean;
  readonly refusal: ProjectRefusal | null;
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
      {refusal?.about === 'location' && (
        <p className="mv-field__message" role="alert">
          {explainFailure(refusal.reason, t)}
        </p>
      )}
    </div>
  );
}
