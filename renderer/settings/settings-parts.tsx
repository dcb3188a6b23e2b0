/*
 * Supplies the building blocks of the settings: the page frame, groups of rows, the rows
 * themselves and the groups of the navigation. The switch and select rows are built on the plain
 * row, so label, detail and error look alike in them. No part stores a value: each shows what it
 * is given and reports changes to its caller.
 */
import { useId, type ReactNode } from 'react';
import { DesktopSettingsSwitch } from '#ui/kit/controls/choice.tsx';
import { joinClassNames } from '#ui/kit/controls/class-names.ts';
import { Select } from '#ui/kit/controls/field.tsx';
import './settings.css';

/** One page of the settings. */
export function SettingsPage({
  title,
  detail,
  back,
  action,
  className,
  children,
}: {
  readonly title: string;
  readonly detail: string;
  readonly className?: string;
  /** Leads to the page that this one belongs to. Stands before the title. */
  readonly back?: ReactNode;
  /** Stands beside the title. */
  readonly action?: ReactNode;
  /**
   * The rows; they go into the list below the heading, not beside the title.
   */
  readonly children: ReactNode;
}): ReactNode {
  return (
    <section className="desktop-utility-view desktop-settings-view">
      <div className="desktop-utility-body desktop-settings-body" data-mv-scrollbar="content">
        <div className={joinClassNames('desktop-settings-section', className)}>
          <div className="desktop-settings-heading-row">
            {back}
            <DesktopSettingsSectionHeader title={title} detail={detail} />
            {action}
          </div>
          <div className="desktop-settings-list">{children}</div>
        </div>
      </div>
    </section>
  );
}

function DesktopSettingsSectionHeader({
  title,
  detail,
}: {
  readonly title: string;
  /** Empty when the title says enough. */
  readonly detail: string;
}): ReactNode {
  // An empty detail leaves out the whole element, so no empty `span` takes part in the layout.
  return (
    <header className="desktop-settings-section-header">
      <h2>{title}</h2>
      {detail !== '' && <span>{detail}</span>}
    </header>
  );
}

/** Several rows that belong together. Without a title, they are only set apart. */
export function DesktopSettingsSubsection({
  title,
  detail,
  children,
}: {
  readonly title?: string;
  readonly detail?: string;
  readonly children: ReactNode;
}): ReactNode {
  // Called even without a title, because hooks must run in the same order on each render; the id
  // is then simply not used.
  const titleId = useId();
  const isNamed = title !== undefined;
  // A section is announced by its heading, so without a title the frame is a plain `div` with no
  // label. An empty string still counts as a title, since only undefined is tested.
  const Frame = isNamed ? 'section' : 'div';
  return (
    <Frame className="desktop-settings-subsection" aria-labelledby={isNamed ? titleId : undefined}>
      {isNamed && (
        <h3 id={titleId} className="desktop-settings-subsection-title">
          {title}
        </h3>
      )}
      {detail !== undefined && <p className="desktop-settings-subsection-detail">{detail}</p>}
      <div className="desktop-settings-subsection-body">{children}</div>
    </Frame>
  );
}

/** A label at the start and a control at the end. */
export function SettingsRow({
  icon,
  label,
  detail,
  error,
  busy = false,
  className,
  children,
}: {
  readonly className?: string;
  readonly icon?: ReactNode;
  readonly label: ReactNode;
  readonly detail?: ReactNode;
  /** Shown in place of the detail. */
  readonly error?: string | false | null | undefined;
  /**
   * Marks the row for assistive technology only; it does not disable the control in it.
   */
  readonly busy?: boolean;
  readonly children: ReactNode;
}): ReactNode {
  // An empty or false error lets the detail through, so callers can write `failed && text`. The
  // error has the alert role, so it is announced when it appears. `busy || undefined` leaves the
  // attribute out where false would write aria-busy="false".
  return (
    <div
      className={joinClassNames('desktop-settings-row desktop-settings-row-control', className)}
      aria-busy={busy || undefined}
    >
      {icon}
      <div className="desktop-settings-row-label">
        <span>{label}</span>
        {error ? <small role="alert">{error}</small> : detail && <small>{detail}</small>}
      </div>
      {children}
    </div>
  );
}

interface DesktopSettingsValueRowProps {
  readonly className?: string;
  readonly label: string;
  readonly value: ReactNode;
  /** The tooltip; for values that may be cut off. */
  readonly title?: string;
  readonly action?: ReactNode;
  readonly monospace?: boolean;
  /**
   * Used as a class name as it stands, so a new tone needs a style of the same name.
   */
  readonly tone?: 'success';
}

/** A label and a value that cannot be changed. */
export function DesktopSettingsValueRow({
  label,
  value,
  title,
  action,
  monospace = false,
  tone,
  className,
}: DesktopSettingsValueRowProps): ReactNode {
  // Monospaced values such as paths are held left to right, or their separators could move in a
  // right-to-left interface. Other values take their direction from their own text. The control
  // class is added only when an action is given.
  return (
    <div
      className={joinClassNames(
        'desktop-settings-row desktop-settings-value-row',
        action !== undefined && 'desktop-settings-row-control',
        className,
      )}
    >
      <span>{label}</span>
      <div className="desktop-settings-value">
        <span
          className={joinClassNames(
            'desktop-settings-value-text',
            monospace && 'desktop-settings-code',
            tone,
          )}
          dir={monospace ? 'ltr' : 'auto'}
          title={title}
        >
          {value}
        </span>
        {action}
      </div>
    </div>
  );
}

/**
 * A row whose control is a switch. The label is given twice, as visible text and as the name of
 * the switch itself.
 */
export function SettingsSwitchRow({
  icon,
  label,
  detail,
  error,
  checked,
  disabled,
  busy,
  onChange,
}: {
  readonly icon?: ReactNode;
  readonly label: string;
  readonly detail?: string;
  /**
   * Takes the place of the detail in the row, while the switch keeps the detail as its
   * description.
   */
  readonly error?: string | false;
  readonly checked: boolean;
  readonly disabled?: boolean;
  readonly busy?: boolean;
  readonly onChange: (checked: boolean) => void;
}): ReactNode {
  // The description is passed only if there is a detail, so the switch never receives the property
  // with the value undefined.
  return (
    <SettingsRow icon={icon} label={label} detail={detail} error={error} busy={busy ?? false}>
      <DesktopSettingsSwitch
        label={label}
        {...(detail !== undefined && { description: detail })}
        checked={checked}
        disabled={disabled ?? false}
        onChange={onChange}
      />
    </SettingsRow>
  );
}

/**
 * A row whose control is a select. `Value` ties the value, the options and the callback together,
 * so a caller with fixed choices gets one of them back and not just any string.
 */
export function SettingsSelectRow<Value extends string>({
  label,
  detail,
  value,
  options,
  onChange,
  children,
}: {
  readonly label: string;
  readonly detail?: string;
  readonly value: Value;
  /**
   * Each value is also the React key of its option, so no value may occur twice.
   */
  readonly options: readonly { readonly value: Value; readonly label: string }[];
  readonly onChange: (value: Value) => void;
  /** Shown before the select. */
  readonly children?: ReactNode;
}): ReactNode {
  // The DOM gives the chosen value as a plain string, so it is taken from `options` by position to
  // keep its type: index 1 gives options[1].value. This holds only while the select has exactly
  // these options in this order; an extra one in front would shift each answer.
  return (
    <SettingsRow label={label} detail={detail}>
      {children}
      <Select
        className="desktop-settings-select"
        aria-label={label}
        value={value}
        onChange={({ target }) => onChange(options[target.selectedIndex]!.value)}
      >
        {options.map((option) => (
          <option key={option.value} value={option.value}>
            {option.label}
          </option>
        ))}
      </Select>
    </SettingsRow>
  );
}

/** A group of pages in the navigation. */
export function DesktopSidebarGroup({
  title,
  disabled = false,
  children,
}: {
  readonly title: string;
  /** Only looks so: its pages say for themselves whether they can be opened. */
  readonly disabled?: boolean;
  readonly children: ReactNode;
}): ReactNode {
  // Ties the group to its visible title. A generated id keeps several groups on one page apart.
  const titleId = useId();
  // `data-disabled` is left out unless it is true, so a style can test for the attribute alone.
  return (
    <div
      className="mv-desktop-sidebar-group"
      role="group"
      aria-labelledby={titleId}
      data-disabled={disabled || undefined}
    >
      <div className="mv-desktop-sidebar-group__header">
        <span id={titleId} className="mv-desktop-sidebar-group__title">
          {title}
        </span>
      </div>
      {children}
    </div>
  );
}
