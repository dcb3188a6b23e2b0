import { ClipboardPaste, Copy, Scissors } from 'lucide-react';
import { useEffect, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { WindowBridge } from '#shared/windows/window-bridge.ts';
import { ContextMenu } from '#ui/kit/overlays/context-menu.tsx';
import { DesktopMenuItem } from '#ui/kit/overlays/desktop-menu.tsx';
import { usePlatformCapabilities } from './titlebar/window-state.ts';

const COMMANDS = {
  cut: { Icon: Scissors, key: 'X' },
  copy: { Icon: Copy, key: 'C' },
  paste: { Icon: ClipboardPaste, key: 'V' },
} as const;
type Command = keyof typeof COMMANDS;

interface TextMenuProps {
  readonly desktop: Pick<WindowBridge, 'editText'>;
}

/** The context menu of text, wherever nobody has one of their own. */
export function TextMenu({ desktop }: TextMenuProps): ReactNode {
  const { t } = useLocalization();
  const isMac = usePlatformCapabilities()?.primaryModifier === 'meta';
  const [opened, setOpened] = useState<MouseEvent | null>(null);
  const [commands, setCommands] = useState<readonly Command[]>([]);
  // There, Ctrl and a letter belong to the program that runs.
  const isTerminal = opened && (opened.target as Element).closest('.xterm');
  const shortcut = isTerminal ? 'shell.textMenu.terminalShortcut' : 'workspace.node.shortcut';

  useEffect(() => {
    const listener = (event: MouseEvent): void => {
      if (event.defaultPrevented) return;
      const possible = findCommands(event);
      if (possible.length === 0) return;
      event.preventDefault();
      setCommands(possible);
      setOpened(event);
    };
    addEventListener('contextmenu', listener);
    return () => removeEventListener('contextmenu', listener);
  }, []);

  if (!opened) return null;
  const close = (): void => setOpened(null);
  return (
    <ContextMenu
      point={opened}
      preferredWidth={180}
      ariaLabel={t('shell.textMenu.ariaLabel')}
      onDismiss={close}
      onMouseDown={(event) => event.preventDefault()} // the text stays selected
    >
      {commands.map((command) => {
        const { Icon, key } = COMMANDS[command];
        return (
          <DesktopMenuItem
            key={command}
            icon={<Icon size={15} strokeWidth={1.75} />}
            label={t(`shell.textMenu.${command}`)}
            trailing={isMac ? `⌘${key}` : t(shortcut, { key })}
            onClick={() => {
              close(); // gives the focus back before the command arrives
              desktop.editText({ command });
            }}
          />
        );
      })}
    </ContextMenu>
  );
}

/** Those that can do something at this place. */
function findCommands(event: MouseEvent): readonly Command[] {
  const { shiftKey } = event;
  const target = event.composedPath()[0] as Element;
  const terminal = target.closest('.xterm');
  // A program that listens to the mouse has the click, unless Shift is held.
  if (terminal?.matches('.enable-mouse-events') && !shiftKey) return [];
  // What is selected in a terminal is nothing to the page until a right click puts it into the field there.
  const place = terminal?.querySelector('textarea') ?? (target as HTMLElement);
  const selection = (place.getRootNode() as Document).getSelection(); // the pages of a Word document have their own
  const isField = place.matches('input, textarea') || place.isContentEditable;
  if (!isField) return selection?.type === 'Range' && selection.containsNode(place, true) ? ['copy'] : [];
  const isWritable = !place.matches(':read-only') && !place.closest('[aria-readonly="true"]');
  const hasSelection = String(selection) !== '' && !place.matches('[type="password"]');
  return (['cut', 'copy', 'paste'] as const).filter(
    (command) =>
      (isWritable || command === 'copy') &&
      (hasSelection || command === 'paste') &&
      !(terminal && command === 'cut'),
  );
}
