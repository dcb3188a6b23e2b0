import type { ReactNode } from 'react';
import { resolveAgentBrand } from '#ui/kit/agent-brands/agent-brand-catalog.ts';
import {
  AgentBrandImage,
  AgentMonochromeBrandImage,
  isMonochromeAgentBrandId,
} from '#ui/kit/agent-brands/agent-brand-image.tsx';

interface AgentBrandMarkProps {
  readonly iconKey: string | null;
  readonly label: string;
  readonly size: number;
}

/** The sign of an agent in the colour of the text where it has such a one; the first letters of a name without a sign. */
export function AgentBrandMark({ iconKey, label, size }: AgentBrandMarkProps): ReactNode {
  const brand = resolveAgentBrand({ iconKey, label });
  if (brand === null) return <span aria-hidden>{initialsOf(label)}</span>;
  return isMonochromeAgentBrandId(brand.id) ? (
    <AgentMonochromeBrandImage brandId={brand.id} width={size} height={size} />
  ) : (
    <AgentBrandImage brandId={brand.id} width={size} height={size} />
  );
}

function initialsOf(label: string): string {
  const words = label.split(/\s+/).filter((word) => word !== '');
  const initials = words.slice(0, 2).map((word) => /./u.exec(word)![0]);
  return initials.join('').toUpperCase() || 'A';
}
