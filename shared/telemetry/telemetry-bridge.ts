/*
 * Binds each telemetry operation to a channel name and its types. Reading the state, setting the
 * level and resetting the identity answer with the same type that the subscription delivers.
 */
import { inquiry, request, subscription } from '../bridge-member.ts';
import type { TelemetryDisclosure, TelemetryState } from './telemetry-contract.ts';

export const telemetryBridge = {
  getTelemetryState: inquiry<TelemetryState>('telemetry:get-state'),
  getTelemetryDisclosure: inquiry<TelemetryDisclosure>('telemetry:get-disclosure'),
  setTelemetryLevel: request<Pick<TelemetryState, 'level'>, TelemetryState>('telemetry:set-level'),
  resetTelemetryIdentity: inquiry<TelemetryState>('telemetry:reset-identity'),
  onTelemetryStateChanged: subscription<TelemetryState>('telemetry:state-changed'),
};
