/** What there is of each, the most first. */
export const shares = (mix: Readonly<Record<string, number>> | null | undefined): [name: string, share: number][] =>
  Object.entries(mix ?? {})
    .filter(([, share]) => Number.isFinite(share) && share > 0)
    .sort(([, one], [, other]) => other - one);
