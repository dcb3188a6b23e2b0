/*
 * Merges the default exports of the English JSON files into one eagerly loaded catalog.
 */
import { mergeCatalogNamespaces } from '../message-catalog.ts';

export default mergeCatalogNamespaces(
  import.meta.glob('../../locales/renderer/en/*.json', { eager: true, import: 'default' }),
);
