import { useState } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { hasService } from '#shared/has-service.ts';
import type { WindowContext, WindowFeature } from '../window/window-feature.ts';
import { FeedbackDialog } from './feedback-dialog.tsx';
import { FeedbackHelpIcon } from './feedback-help-icon.tsx';

export function useFeedback({ desktop }: WindowContext): WindowFeature | null {
  const { t } = useLocalization();
  const [isOpen, setIsOpen] = useState(false);
  if (!hasService(desktop, 'feedback')) return null;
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
    dialogs: isOpen && (
      <FeedbackDialog submitFeedback={desktop.submitFeedback} onClose={() => setIsOpen(false)} />
    ),
  };
}
