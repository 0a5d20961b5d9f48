/** Murvo's own pages on the web, below the address of the service. */
const PAGES = { home: '', privacy: '/privacy', terms: '/terms' } as const;

export type WebPage = keyof typeof PAGES;

export const webAddress = (page: WebPage, apiBaseUrl = '') => `${apiBaseUrl}${PAGES[page]}`;
