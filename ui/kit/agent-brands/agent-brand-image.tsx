import { useId, type ComponentProps, type ReactNode } from 'react';
import { joinClassNames } from '../controls/class-names.ts';
import { resolveRendererPublicAssetUrl } from '../../core/renderer-assets.ts';
import { AGENT_BRAND_CATALOG, getAgentBrand } from './agent-brand-catalog.ts';
import './agent-brand-image.css';

interface AgentBrandImageProps extends Omit<ComponentProps<'img'>, 'alt' | 'src'> {
  /** Nothing is drawn for one that is not known. */
  readonly brandId: string;
}

/** The sign of an agent; its name stands beside it. Of two pictures the style sheet shows that of the colour mode. */
export function AgentBrandImage({
  brandId,
  className,
  style,
  ...attributes
}: AgentBrandImageProps): ReactNode {
  const brand = getAgentBrand(brandId);
  if (!brand) return null;
  const { assets, assetOpticalScale } = brand;
  const draw = (asset: string, theme?: 'light' | 'dark'): ReactNode => (
    <img
      {...attributes}
      alt=""
      src={resolveRendererPublicAssetUrl(asset)}
      draggable={false}
      className={joinClassNames('mv-agent-brand-image', className)}
      style={{ ...style, ['--mv-agent-brand-image-scale' as string]: assetOpticalScale }}
      data-agent-brand-theme={theme}
    />
  );
  if (assets.dark === undefined) return draw(assets.light);
  return (
    <>
      {draw(assets.light, 'light')}
      {draw(assets.dark, 'dark')}
    </>
  );
}

/** Those whose signs are as clear in one colour. */
export const MONOCHROME_AGENT_BRAND_IDS = ['chatgpt', 'claude', 'codex', 'cursor', 'pi'] as const;
export type MonochromeAgentBrandId = (typeof MONOCHROME_AGENT_BRAND_IDS)[number];

export function isMonochromeAgentBrandId(brandId: string): brandId is MonochromeAgentBrandId {
  return MONOCHROME_AGENT_BRAND_IDS.some((id) => id === brandId);
}

interface AgentMonochromeBrandImageProps extends Omit<ComponentProps<'svg'>, 'children'> {
  readonly brandId: MonochromeAgentBrandId;
}

/** The outline of an agent's sign, filled with the colour of the text around it. */
export function AgentMonochromeBrandImage({
  brandId,
  className,
  ...attributes
}: AgentMonochromeBrandImageProps): ReactNode {
  const maskId = useId();
  const { assets, assetOpticalScale: scale } = AGENT_BRAND_CATALOG[brandId];
  const margin = (1 - scale) / 2;
  return (
    <svg
      {...attributes}
      className={joinClassNames('mv-agent-monochrome-brand-image', className)}
      viewBox="0 0 1 1"
      preserveAspectRatio="xMidYMid meet"
      fill="currentColor"
      focusable={false}
      aria-hidden
    >
      <mask id={maskId} style={{ maskType: 'alpha' }}>
        <image
          href={resolveRendererPublicAssetUrl(assets.light)}
          x={margin}
          y={margin}
          width={scale}
          height={scale}
        />
      </mask>
      <rect width={1} height={1} mask={`url(#${maskId})`} />
    </svg>
  );
}
