/*
 * Decides from a link's direction alone whether the map draws it, with one switch for each kind,
 * and keeps both switches in a state that is replaced and not changed.
 */
import type { FolderRelationshipEdge } from './folder-relationship-projection.ts';

/** Which links the map shows. */
export interface ContextMapLineFilterState {
  readonly oneWayLinks: boolean;
  readonly bidirectionalLinks: boolean;
}

export type ContextMapLineFilterKey = keyof ContextMapLineFilterState;

/**
 * Frozen, since everyone who imports it shares this one object.
 */
export const DEFAULT_CONTEXT_MAP_LINE_FILTERS: ContextMapLineFilterState = Object.freeze({
  oneWayLinks: true,
  bidirectionalLinks: true,
});

export function isContextMapReferenceVisible(
  { bidirectional }: Pick<FolderRelationshipEdge, 'bidirectional'>,
  filters: ContextMapLineFilterState,
): boolean {
  return bidirectional ? filters.bidirectionalLinks : filters.oneWayLinks;
}

/** The very same state when nothing changes. */
export function updateContextMapLineFilter(
  filters: ContextMapLineFilterState,
  key: ContextMapLineFilterKey,
  isShown: boolean,
): ContextMapLineFilterState {
  // A real change goes into a copy, so a frozen state can be passed in too.
  return filters[key] === isShown ? filters : { ...filters, [key]: isShown };
}
