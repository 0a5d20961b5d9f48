/** What pages send, made into what handlers can rely on. */

/** The text that a plain value stands for; anything else is empty. */
export const text = (value: unknown): string =>
  typeof value === 'string' ? value : typeof value === 'number' || typeof value === 'boolean' ? String(value) : '';

export const trimmed = (value: unknown): string => text(value).trim();

/** One text for each element: the service refuses a whole list for one number in it. */
export const texts = (value: unknown): string[] => (Array.isArray(value) ? value.map(text) : []);

export const filledTexts = (value: unknown): string[] => texts(value).map(trimmed).filter(Boolean);

/** An id for a request's path. A name of dots would lead to the whole collection, so it is none. */
export const pathId = (value: unknown): string => {
  const id = trimmed(value);
  return id === '.' || id === '..' ? '' : id;
};

export const between = (least: number, value: number, most: number): number => Math.max(least, Math.min(most, value));
