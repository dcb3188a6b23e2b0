/** The picture or emoji that the user has given to a project. */
export interface ProjectAppearance {
  /** A key of the page's choice. */
  readonly projectIdentity: string;
  readonly icon: ProjectIcon | null;
}

export type ProjectIcon = ProjectAssetIcon | ProjectEmojiIcon;

export interface ProjectAssetIcon {
  readonly kind: 'asset';
  /** The SHA-256 digest of the picture. */
  readonly assetId: string;
  readonly mediaType: 'image/png';
  readonly updatedAt: string;
  /** Always names the same picture. */
  readonly url: string;
}

export interface ProjectEmojiIcon {
  readonly kind: 'emoji';
  readonly value: string;
  readonly updatedAt: string;
}

export type ProjectIconChoice =
  | { readonly status: 'cancelled' }
  | { readonly status: 'updated'; readonly appearance: ProjectAppearance };
