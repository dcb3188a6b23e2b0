import type { ReactNode } from 'react';
import { RENDERER_ASSET_PATHS, resolveRendererPublicAssetUrl } from '#ui/core/renderer-assets.ts';

interface BrandMarkImageProps {
  readonly className?: string;
  /** "dark" is for dark surfaces. */
  readonly tone: keyof typeof RENDERER_ASSET_PATHS.brand.marro;
}

/** The product's mark in its own colours; `BrandMarkIcon` has those of the text. */
export function BrandMarkImage({ className, tone }: BrandMarkImageProps): ReactNode {
  const address = resolveRendererPublicAssetUrl(RENDERER_ASSET_PATHS.brand.marro[tone]);
  return (
    <img className={className} src={address} alt="" width={16} height={16} draggable={false} aria-hidden />
  );
}
