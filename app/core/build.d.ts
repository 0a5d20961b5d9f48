/** Filled in by the bundler; absent when the sources run unbundled, as in tests. */
declare const BUILD_VERSION: string | undefined;
declare const BUILD_API_BASE_URL: string | undefined;
declare const BUILD_GOOGLE_CLIENT_ID: string | undefined;
declare const BUILD_UPDATE_FEED_URL: string | undefined;
declare const BUILD_UPDATE_KEY: string | undefined;
