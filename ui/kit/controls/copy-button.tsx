/*
 * Draws an icon button that hands its text to `copy` when pressed. While `isCopied` holds, the
 * check mark and the localized "copied" label stand in for the copy icon and the caller's label.
 */
import { Check, Copy } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { useCopying } from '../hooks/use-copying.ts';
import { IconButton } from './button.tsx';

interface CopyButtonProps {
  readonly label: string;
  readonly text: string;
}

export function CopyButton({ label, text }: CopyButtonProps): ReactNode {
  const { t } = useLocalization();
  const { isCopied, copy } = useCopying();
  const Icon = isCopied ? Check : Copy;
  return (
    <IconButton
      label={isCopied ? t('common.action.copied') : label}
      icon={<Icon size={13} strokeWidth={1.75} />}
      onClick={() => copy(text)}
    />
  );
}
