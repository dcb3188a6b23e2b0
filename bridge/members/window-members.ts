/*
 * Connects a page to its window: title bar and size, background, native surfaces that lie with the
 * page, and facts about build and platform. What the page has to know the outcome of is a request;
 * background and surface states are messages, which bring back no answer.
 */
import { APPEARANCE_WINDOW_BACKGROUND_CHANNEL } from '#shared/appearance/appearance-channels.ts';
import type { WindowBridge } from '#shared/windows/window-bridge.ts';
import type { MemberForms } from './member-forms.ts';

export function windowMembers({
  request,
  inquiry,
  message,
  subscription,
  guardedSubscription,
}: MemberForms): WindowBridge {
  // The surface flags and `leadingRail` are compared with `true`, so 1, 'yes' or a missing value
  // goes out as false, and regions that are no array go out as an empty list. The surface shapes
  // also bear a missing argument; those for profile, action and background do not, and throw.
  return {
    getWindowChromeState: inquiry('window-layout:get-chrome-state'),
    setWindowChromeProfile: request('window-layout:set-chrome-profile', (profile) => ({
      titlebar: profile.titlebar,
      leadingRail: profile.leadingRail === true,
    })),
    performWindowAction: request('window-layout:perform-window-action', ({ action }) => ({ action })),
    setWindowMinimumWidth: request('window-layout:set-minimum-width'),
    onWindowChromeStateChanged: guardedSubscription('window-layout:chrome-state-changed'),

    setWindowBackground: message(
      APPEARANCE_WINDOW_BACKGROUND_CHANNEL,
      ({ background, titlebarBackground, themeSource }) => ({ background, titlebarBackground, themeSource }),
    ),

    setNativeSurfaceOccluded: message('native-surfaces:set-overlay-occluded', (state) => ({
      occluded: state?.occluded === true,
    })),
    setNativeSurfacePointerPassthrough: message('native-surfaces:set-pointer-passthrough', (state) => ({
      active: state?.active === true,
    })),
    setNativeSurfacePointerRoutingRegions: message('native-surfaces:set-pointer-routing-regions', (list) => ({
      regions: Array.isArray(list?.regions) ? list.regions : [],
    })),
    onNativeSurfacePointerHover: subscription('native-surfaces:pointer-hover'),
    capturePanePreview: request('pane-preview:capture'),

    getBuildInfo: inquiry('build-info:get'),
    getPlatformCapabilities: inquiry('platform:get-capabilities'),
    openExternalUrl: request('system:open-external-url'),
  };
}
