/**
 * The white space of call names and agents' answers, for a character class. The service reads both by the same rules,
 * and a pattern's own "\s" differs.
 */
export const WHITE = '\\t-\\r\\u001c- \\u0085\\u00a0\\u1680\\u2000-\\u200a\\u2028\\u2029\\u202f\\u205f\\u3000';

const BLANK = new RegExp(`^[${WHITE}]*$`);
export const isBlank = (text: string): boolean => BLANK.test(text);
