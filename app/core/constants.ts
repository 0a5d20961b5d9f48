export const VERSION = typeof BUILD_VERSION === 'string' ? BUILD_VERSION : '0.0.0';
export const DEFAULT_API_BASE_URL =
  typeof BUILD_API_BASE_URL === 'string' ? BUILD_API_BASE_URL : 'http://127.0.0.1:8787';
/** The account's web page belongs to the service of the build, whatever address the settings name. */
export const ACCOUNT_URL = `${DEFAULT_API_BASE_URL}/account`;

/** Public; of the desktop client registered with Google. Without one that way of signing in is not set up. */
export const GOOGLE_CLIENT_ID = typeof BUILD_GOOGLE_CLIENT_ID === 'string' ? BUILD_GOOGLE_CLIENT_ID : '';

/** Where new versions are published, and the key that signs them. Without a key there are no updates. */
export const UPDATE_FEED_URL = typeof BUILD_UPDATE_FEED_URL === 'string' ? BUILD_UPDATE_FEED_URL : '';
export const UPDATE_KEY = typeof BUILD_UPDATE_KEY === 'string' ? BUILD_UPDATE_KEY : '';

export const HEALTH_POLL_MS = 5000;

/** Some applications drop synthetic keys that arrive together with the release of a real one. */
export const PASTE_DELAY_MS = 150;
export const PASTE_SETTLE_MIN_MS = 30;

/** On the near-silence of a reflexive tap recognisers write text that was never said. */
export const MIN_RECORD_MS = 350;
export const MAX_RECORD_MS = 600_000;
export const PTT_SIMULTANEITY_MS = 600;

/** The service's output language for "as spoken"; a translation into Armenian is "hye". */
export const NO_TRANSLATION = 'hy';
/** Makes the recogniser write simplified characters. */
export const ZH_PROMPT = '以下是普通话的句子，使用简体中文。';

/** The hook's numbers of the two side buttons (8 and 9 on X11). */
export const MOUSE_BUTTON_BACK = 4;
export const MOUSE_BUTTON_FORWARD = 5;

export const mouseAccelFor = (button: number): string => `Mouse${button}`;

export function mouseButtonFromAccel(accel: unknown): 4 | 5 | null {
  if (accel === mouseAccelFor(MOUSE_BUTTON_BACK)) return MOUSE_BUTTON_BACK;
  if (accel === mouseAccelFor(MOUSE_BUTTON_FORWARD)) return MOUSE_BUTTON_FORWARD;
  return null;
}
