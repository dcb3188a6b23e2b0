/*
 * Offers feedback as a navigation entry and, while it is open, a dialog. The form state is held
 * here, above the dialog, so that unmounting the dialog leaves the draft alone.
 */
import { useState } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { hasService } from '#shared/has-service.ts';
import type { WindowContext, WindowFeature } from '../window/window-feature.ts';
import { FeedbackDialog } from './feedback-dialog.tsx';
import { FeedbackHelpIcon } from './feedback-help-icon.tsx';
import { useFeedbackForm } from './use-feedback-form.ts';

export function useFeedback({ desktop }: WindowContext): WindowFeature | null {
  const { t } = useLocalization();
  const [isOpen, setIsOpen] = useState(false);
  const form = useFeedbackForm();
  // Stands after the hooks, since React needs them to run in the same order at each render.
  if (!hasService(desktop, 'feedback')) return null;
  const close = (): void => {
    setIsOpen(false);
    // Changes something only after a successful send; an unsent draft and its error stay for the
    // next opening.
    form.leave();
  };
  return {
    navigation: [
      {
        id: 'feedback',
        icon: FeedbackHelpIcon,
        label: t('shell.feedback.label'),
        isDialogOpen: isOpen,
        isLast: true,
        onOpen: () => setIsOpen(true),
      },
    ],
    dialogs: isOpen && <FeedbackDialog form={form} submitFeedback={desktop.submitFeedback} onClose={close} />,
  };
}
