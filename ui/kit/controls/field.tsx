import { ChevronsUpDown } from 'lucide-react';
import { createContext, use, useId, useMemo, type ComponentProps, type ReactNode } from 'react';
import { joinClassNames } from './class-names.ts';
import './field.css';

interface FieldProps {
  readonly label: ReactNode;
  /** One sentence below the control; an error takes its place. */
  readonly hint?: ReactNode;
  readonly error?: ReactNode;
  readonly className?: string;
  /** One `Input`, `TextArea` or `Select`. */
  readonly children: ReactNode;
}

/** Attributes that a `Field` gives to the control inside. */
const FieldAttributes = createContext<{
  'aria-invalid'?: boolean | undefined;
  'aria-describedby'?: string | undefined;
}>({});

/** A control with its label above, and a hint or an error below. */
export function Field({ label, hint, error, className, children }: FieldProps): ReactNode {
  const messageId = useId();
  const invalid = Boolean(error);
  const message = error || hint;
  const attributes = useMemo(
    () => ({
      'aria-invalid': invalid || undefined,
      'aria-describedby': message ? messageId : undefined,
    }),
    [invalid, message, messageId],
  );
  return (
    <div className={joinClassNames('mv-field', className)}>
      <label>
        <span className="mv-field__label">{label}</span>
        <FieldAttributes value={attributes}>{children}</FieldAttributes>
      </label>
      {message && (
        <p id={messageId} className="mv-field__message" role={invalid ? 'alert' : undefined}>
          {message}
        </p>
      )}
    </div>
  );
}

interface InputProps extends ComponentProps<'input'> {
  readonly leadingIcon?: ReactNode;
  /** Stands at the end, inside the frame: a unit, or a button. */
  readonly trailing?: ReactNode;
}

export function Input({ leadingIcon, trailing, className, ...attributes }: InputProps): ReactNode {
  return (
    <span className={joinClassNames('mv-input', className)}>
      {leadingIcon}
      <input type="text" {...use(FieldAttributes)} {...attributes} />
      {trailing}
    </span>
  );
}

export function TextArea({ className, ...attributes }: ComponentProps<'textarea'>): ReactNode {
  return (
    <textarea
      {...use(FieldAttributes)}
      {...attributes}
      className={joinClassNames('mv-input mv-text-area', className)}
    />
  );
}

/** A native select, framed like an `Input`. */
export function Select({ className, children, ...attributes }: ComponentProps<'select'>): ReactNode {
  return (
    <span className={joinClassNames('mv-input mv-select', className)}>
      <select {...use(FieldAttributes)} {...attributes}>
        {children}
      </select>
      <ChevronsUpDown size={13} strokeWidth={1.75} aria-hidden />
    </span>
  );
}
