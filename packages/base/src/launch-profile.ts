// How a runtime was started, as its parent tells it in the environment. All code that sets or reads these texts takes them from here.

/** `BRIVORA_LAUNCHER` of what the desktop shell starts. */
export const DESKTOP_LAUNCHER = 'desktop';
/** As systems know the installed desktop application. */
export const DESKTOP_APPLICATION_ID = 'com.corvask.brivora';
/** `BRIVORA_RUNTIME_PROFILE` of a packaged desktop application. */
export const DESKTOP_PACKAGED_PROFILE = 'desktop-packaged';
/** `BRIVORA_RUNTIME_PROFILE` of a desktop shell run from its source. */
export const DESKTOP_DEV_PROFILE = 'desktop-dev';

export const LAUNCH_PROFILES = ['dev', DESKTOP_DEV_PROFILE, DESKTOP_PACKAGED_PROFILE, 'docker'] as const;
export type LaunchProfile = (typeof LAUNCH_PROFILES)[number];
