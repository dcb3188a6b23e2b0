export interface TelemetryState {
  /** The user has not been told yet that usage data is collected. */
  readonly noticeRequired: boolean;
  readonly level: 'basic' | 'off';
}
