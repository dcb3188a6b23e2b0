import { Check } from 'lucide-react';
import type { ReactNode } from 'react';
import { DesktopMenuItem, DesktopMenuSection } from '../../kit/overlays/desktop-menu.tsx';
import type { EditorPaneMenuContribution } from './editor-pane-menu-contribution.tsx';

/** What can be chosen with words; the others are signs. */
export type EditorViewItem = Exclude<EditorPaneMenuContribution['viewItems'][number], { kind: 'segmented' }>;

interface EditorViewItemsProps {
  readonly items: readonly EditorViewItem[];
  readonly onDismiss: () => void;
}

/** How a document is shown, within a menu. */
export function EditorViewItems({ items, onDismiss }: EditorViewItemsProps): ReactNode {
  const hasToggles = items.some(({ kind }) => kind === 'toggle');
  return (
    <DesktopMenuSection className="desktop-editor-pane-menu-secondary-actions">
      {items.map((item) =>
        item.kind === 'toggle' ? (
          <DesktopMenuItem
            key={item.id}
            role="menuitemcheckbox"
            aria-checked={item.checked}
            icon={<Tick isShown={item.checked} />}
            label={item.label}
            onClick={() => item.setChecked(!item.checked)}
          />
        ) : (
          <DesktopMenuItem
            key={item.id}
            icon={hasToggles ? <Tick isShown={false} /> : undefined}
            label={item.label}
            disabled={item.disabled}
            onClick={() => {
              onDismiss();
              item.run();
            }}
          />
        ),
      )}
    </DesktopMenuSection>
  );
}

/** Takes up space also when it is not shown, so that all labels are aligned. */
function Tick({ isShown }: { readonly isShown: boolean }): ReactNode {
  return <Check size={14} strokeWidth={1.75} opacity={isShown ? 1 : 0} />;
}
