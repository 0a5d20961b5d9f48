export const LEAST_PASSWORD = 8;

const KINDS = [/[a-z]/, /[A-Z]/, /\d/, /[^a-zA-Z\d]/];

/** From 0, too short, to 3, strong. */
export function passwordScore(value: string): number {
  const isVaried = KINDS.filter((kind) => kind.test(value)).length >= 3;
  return [value.length >= LEAST_PASSWORD, value.length >= 12, isVaried].filter(Boolean).length;
}
