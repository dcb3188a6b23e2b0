/*
 * Holds the folder chosen for a new project and shows it as a button that opens the picker. The
 * hook asks for a default grant after mounting and offers `browse`; the state it returns has the
 * shape that the field takes as props.
 */
import { Folder } from 'lucide-react';
import { useEffect, useId, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { describeError } from '#shared/describe-error.ts';
import type { ProjectLocationGrant } from '#shared/project-entry-records.ts';

export interface ProjectLocationSource {
  /** The usual place; asked for once. */
  readonly onDefaultLocation?: (() => Promise<ProjectLocationGrant>) | undefined;
  readonly onChooseLocation?: (() => Promise<ProjectLocationGrant | null>) | undefined;
}

interface ProjectLocation {
  readonly location: ProjectLocationGrant | null;
  readonly browsing: boolean;
  /** Null when there is nothing to choose with. */
  readonly browse: (() => Promise<void>) | null;
}

/** The folder that a new project goes to. What the user chooses holds over the usual place. */
export function useProjectLocation(
  { onDefaultLocation, onChooseLocation }: ProjectLocationSource,
  onError: (message: string | null) => void,
  onChosen: () => void = () => {},
): ProjectLocation {
  const [location, setLocation] = useState<ProjectLocationGrant | null>(null);
  const [browsing, setBrowsing] = useState(false);
  // State keeps the first function given, so a caller that passes a new arrow on each render does
  // not set off the effect again. It is wrapped because useState would call a bare function as its
  // initializer.
  const [askForDefault] = useState(() => onDefaultLocation);

  useEffect(() => {
    let left = false;
    askForDefault?.().then(
      (grant) => {
        // The default may arrive after the user has picked a folder, and then the pick stays.
        // After unmounting, a late grant is dropped.
        if (!left) setLocation((chosen) => chosen ?? grant);
      },
      () => {}, // the user can still choose
    );
    return () => void (left = true);
  }, [askForDefault]);

  const browse = async (): Promise<void> => {
    onError(null);
    setBrowsing(true);
    try {
      const grant = await onChooseLocation?.();
      // A null grant changes nothing: the former location stays and `onChosen` is not called. The
      // finally block still ends the browsing state.
      if (!grant) return;
      setLocation(grant);
      onChosen();
    } catch (error) {
      onError(describeError(error));
    } finally {
      setBrowsing(false);
    }
  };
  return { location, browsing, browse: onChooseLocation ? browse : null };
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
  // An open picker comes first, so the label reads `browsing` even when a location is already
  // known.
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
        disabled={disabled || browse === null}
        onClick={() => void browse?.()}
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
