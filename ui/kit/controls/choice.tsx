import { useId, type ReactNode } from 'react';
import './choice.css';
import { joinClassNames } from './class-names.ts';

interface DesktopSettingsSwitchProps {
  readonly label: string;
  readonly description?: string;
  readonly checked: boolean;
  readonly disabled?: boolean;
  readonly onChange: (checked: boolean) => void;
}

/** Takes effect at once. The label is for screen readers only: the row around the switch shows it. */
export function DesktopSettingsSwitch({
  label,
  description,
  checked,
  disabled = false,
  onChange,
}: DesktopSettingsSwitchProps): ReactNode {
  return (
    <label className="desktop-settings-switch">
      <input
        type="checkbox"
        aria-label={label}
        title={description}
        checked={checked}
        disabled={disabled}
        onChange={(event) => onChange(event.target.checked)}
      />
      <span aria-hidden />
    </label>
  );
}

interface SegmentedControlProps<Value extends string> {
  readonly label: string;
  readonly value: Value;
  readonly options: readonly {
    readonly value: Value;
    readonly label: string;
    /** Shown instead of the label, which becomes the tooltip. */
    readonly icon?: ReactNode;
    readonly disabled?: boolean;
  }[];
  readonly onChange: (value: Value) => void;
  readonly className?: string;
}

/** Two to four short choices, all in view; more belong in a `Select`. */
export function SegmentedControl<Value extends string>({
  label,
  value,
  options,
  onChange,
  className,
}: SegmentedControlProps<Value>): ReactNode {
  const name = useId();
  return (
    <div className={joinClassNames('mv-segmented-control', className)} role="radiogroup" aria-label={label}>
      {options.map((option) => (
        <label key={option.value} title={option.icon === undefined ? undefined : option.label}>
          <input
            type="radio"
            name={name}
            aria-label={option.label}
            checked={option.value === value}
            disabled={option.disabled}
            onChange={() => onChange(option.value)}
          />
          {option.icon ?? option.label}
        </label>
      ))}
    </div>
  );
}
