/*
 * Merges the default exports of the Brazilian Portuguese JSON files into one catalog.
 */
import { mergeCatalogNamespaces } from '../message-catalog.ts';

export default mergeCatalogNamespaces(
  import.meta.glob('../../locales/renderer/pt-BR/*.json', { eager: true, import: 'default' }),
);
