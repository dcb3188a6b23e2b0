/*
 * Merges the default exports of the French JSON files into one eagerly loaded catalog.
 */
import { mergeCatalogNamespaces } from '../message-catalog.ts';

export default mergeCatalogNamespaces(
  import.meta.glob('../../locales/renderer/fr/*.json', { eager: true, import: 'default' }),
);
