import { Check, Copy } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { IconButton } from './button.tsx';

const COPIED_MS = 1500;

interface CopyButtonProps {
  readonly label: string;
  readonly text: string;
}

export function CopyButton({ label, text }: CopyButtonProps): ReactNode {
  const { t } = useLocalization();
  const [copied, setCopied] = useState(false);

  async function copy(): Promise<void> {
    await navigator.clipboard.writeText(text);
    setCopied(true);
    setTimeout(() => setCopied(false), COPIED_MS);
  }

  return (
    <IconButton
      label={copied ? t('common.action.copied') : label}
      icon={copied ? <Check size={13} strokeWidth={1.75} /> : <Copy size={13} strokeWidth={1.75} />}
      onClick={() => void copy().catch(() => {})} // the icon shows that nothing was copied
    />
  );
}
