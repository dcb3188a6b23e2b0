/*
 * Shows rights in groups, each with a checkbox for the whole and a button for each key. It keeps
 * no state: what is on comes from allowed, and a press just reports a map of keys to new values
 * through onUpdate, so the view changes when new props arrive.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { CloudAccessPermissionGroupModel } from './access-permissions.ts';

interface CloudAccessPermissionPanelProps {
  readonly groups: readonly CloudAccessPermissionGroupModel[];
  readonly allowed: ReadonlySet<string>;
  /** A change is on its way: further ones are not taken. Whoever uses the keyboard stays where they are. */
  readonly isPending: boolean;
  /** Others may see them. */
  readonly canUpdate: boolean;
  readonly note: string;
  readonly error: string | null;
  /** What is switched, and how. */
  readonly onUpdate: (changes: ReadonlyMap<string, boolean>) => void;
}

/** What somebody who comes this way may do, by groups and by each command. */
export function CloudAccessPermissionPanel(props: CloudAccessPermissionPanelProps): ReactNode {
  const { groups, note, error, ...rest } = props;
  const { t } = useLocalization();
  return (
    <div className="cloud-access-permissions">
      <h4>{t('cloud.access.permissions.title')}</h4>
      {groups.map((group) => (
        <CloudAccessPermissionGroup key={group.id} group={group} {...rest} />
      ))}
      {error !== null && (
        <p role="alert" dir="auto">
          {error}
        </p>
      )}
      <small>{note}</small>
    </div>
  );
}

interface CloudAccessPermissionGroupProps extends Pick<
  CloudAccessPermissionPanelProps,
  'allowed' | 'isPending' | 'canUpdate' | 'onUpdate'
> {
  readonly group: CloudAccessPermissionGroupModel;
}

function CloudAccessPermissionGroup(props: CloudAccessPermissionGroupProps): ReactNode {
  const { group, allowed, isPending, canUpdate, onUpdate } = props;
  const { t } = useLocalization();
  const { id, keys, muted } = group;
  // Of read, list and search with two allowed, count is 2 and the state is "some". A muted group
  // counts as 0, whatever is allowed.
  const count = muted ? 0 : keys.filter((key) => allowed.has(key)).length;
  const isFull = count === keys.length;
  const state = isFull ? 'all' : count > 0 ? 'some' : 'none';
  // The checkbox turns all keys on only from none; from some or all it turns them off. A pending
  // change sets aria-busy alone, because a disabled fieldset would take the focus from the pressed
  // button.
  return (
    <fieldset disabled={!canUpdate || muted} aria-busy={isPending} data-danger={id === 'delete' || undefined}>
      <label>
        <input
          type="checkbox"
          ref={(box) => {
            // HTML has no attribute for this third look, so it is set on the element, and again
            // after each render, as the ref is a new function each time.
            if (box) box.indeterminate = state === 'some';
          }}
          checked={isFull}
          onChange={() => onUpdate(new Map(keys.map((key) => [key, count === 0])))}
        />
        <span>
          {t(`cloud.access.permissions.${id}`)}
          <small>
            {muted
              ? t('cloud.access.permissions.blockedByScope')
              : t(`cloud.access.permissions.state.${state}`, { allowed: count, total: keys.length })}
          </small>
        </span>
      </label>
      <div>
        {keys.map((key) => {
          // Shown as off while muted, though allowed may still hold it.
          const isOn = !muted && allowed.has(key);
          return (
            <button
              key={key}
              type="button"
              aria-pressed={isOn}
              onClick={() => onUpdate(new Map([[key, !isOn]]))}
            >
              {key}
            </button>
          );
        })}
      </div>
    </fieldset>
  );
}
