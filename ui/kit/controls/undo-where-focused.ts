/**
 * The browser takes Ctrl+Z for the field that was typed into last, wherever the focus is by now, such as on a file that
 * was just opened: words would go from a text beside it, unseen.
 */
export function undoOnlyWhereFocused(): void {
  document.addEventListener(
    'beforeinput',
    (event) => {
      const isHistory = event.inputType === 'historyUndo' || event.inputType === 'historyRedo';
      if (!isHistory || (event.target as Node).contains(document.activeElement)) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    { capture: true },
  );
}
