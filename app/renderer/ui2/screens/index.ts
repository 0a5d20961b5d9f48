/** The modules of the other screens, in the order they join. */
export const SCREENS = [] as const;
