/*
 * Merges the default exports of the Simplified Chinese JSON files into one catalog.
 */
import { mergeCatalogNamespaces } from '../message-catalog.ts';

export default mergeCatalogNamespaces(
  import.meta.glob('../../locales/renderer/zh-Hans/*.json', { eager: true, import: 'default' }),
);
