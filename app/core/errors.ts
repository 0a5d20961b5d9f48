/** What a failure says for itself, for a log line or a reply. */
export function reasonOf(failure: unknown): string {
  if (failure instanceof Error) return failure.message || failure.name;
  return String(failure);
}

export const codeOf = (failure: unknown): string | undefined => {
  if (typeof failure !== 'object' || failure === null || !('code' in failure)) return undefined;
  return typeof failure.code === 'string' ? failure.code : undefined;
};
